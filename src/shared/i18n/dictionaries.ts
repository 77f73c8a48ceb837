/** The dictionaries. Texts of the first page are always loaded, the others of a language when it is used. */
import { app as enApp } from "./en/app";
import { app as ruApp } from "./ru/app";
import type { download } from "./en/download";
import type { en } from "./en/index";
import type { Language } from "./language";

/** A text, or its forms by number: one and other in English; one, few and many in Russian. `count` or `n` decides. */
export type Text = string | readonly string[];
export type TextKey = keyof typeof en | keyof typeof download;
export type Dictionary = Record<keyof typeof en, Text>;
type Texts = Record<Language, Partial<Record<TextKey, Text>>>;

const languages: Record<Language, () => Promise<Dictionary>> = {
  en: () => import("./en/index").then(({ en }) => en),
  ru: () => import("./ru/index").then(({ ru }) => ru),
};

export const dictionaries: Texts = { en: enApp, ru: ruApp };

const loaded = new Set<Language>();

export const hasTexts = (language: Language) => loaded.has(language);

export async function loadTexts(language: Language): Promise<void> {
  addTexts(language, await languages[language]());
  loaded.add(language);
}

/** For pages that bring their own texts, since few users ever open them. */
export function addTexts(language: Language, texts: Texts[Language]): void {
  dictionaries[language] = { ...dictionaries[language], ...texts };
}
