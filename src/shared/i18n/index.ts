/**
 * Texts in the user's language. Components take `t` from `useTranslator`, which follows a change of language; other code
 * calls `translate`. A key that no dictionary has is returned as it is.
 */
import { defineStore } from "pinia";
import { computed, ref } from "vue";
import { setAndroidLocale } from "#shared/native/appLocale";
import { isAndroid } from "#shared/native/platform";
import { useEventListener } from "#shared/lib/page/eventListener";
import { storageKey, useStoredValue } from "#shared/lib/storage/storedValue";
import { addTexts, dictionaries, hasTexts, loadTexts, type Text, type TextKey } from "./dictionaries";
import { currentLocale, isSupportedLocale, languageOf, languages, type Language } from "./language";

export { addTexts, isSupportedLocale, languages, type TextKey };
/** Values for the placeholders of a text: "{count}" is replaced by `count`. */
export type TextParameters = Record<string, string | number>;

/** The order of a text's plural forms. */
const FORMS: Record<Language, Intl.LDMLPluralRule[]> = { en: ["one", "other"], ru: ["one", "few", "many"] };
const rules = { en: new Intl.PluralRules("en"), ru: new Intl.PluralRules("ru") };

/** Must resolve before anything is rendered. */
export const loadCurrentTexts = (): Promise<void> => loadTexts(languageOf(currentLocale()));

function formFor(text: Text, language: Language, { count, n = count }: TextParameters): string {
  if (typeof text === "string") return text;
  const form = FORMS[language].indexOf(rules[language].select(Number(n)));
  return text[form] ?? text.at(-1);
}

const RIGHT_TO_LEFT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/;

/** Isolates a Hebrew or Arabic name, so that it doesn't change the direction of the sentence. */
const isolate = (name: string) => (RIGHT_TO_LEFT.test(name) ? `\u2068${name}\u2069` : name);

const INNER_MARKS: Record<string, string> = { "«": "„", "»": "“", "“": "‘", "”": "’" };

/** Replaces the quotation marks in a name with inner ones if the name follows the opening quotation mark `opening`. */
function replaceMarks(name: string, opening: string): string {
  if (!opening) return name;
  return name.replace(opening === "«" ? /[«»]/g : /[“”]/g, (mark) => INNER_MARKS[mark]);
}

function lookUp(key: string, locale: string, parameters: TextParameters = {}): string {
  const language = languageOf(locale);
  const text = (dictionaries[language] as Record<string, Text | undefined>)[key] ?? key;
  let filled = formFor(text, language, parameters);
  for (const [name, value] of Object.entries(parameters)) {
    const placeholder = RegExp(`([«“]?)\\{${name}\\}`, "g");
    filled = filled.replaceAll(placeholder, (_, opening) => opening + isolate(replaceMarks(`${value}`, opening)));
  }
  return filled;
}

/** In the current language, or in the given one if it is supported. */
export const translate = (key: TextKey, parameters?: TextParameters, locale?: string): string =>
  lookUp(key, isSupportedLocale(locale) ? locale : currentLocale(), parameters);

export const useLocaleStore = defineStore("locale", () => {
  const locale = ref(currentLocale());
  apply();

  function apply(): void {
    document.documentElement.lang = locale.value;
    if (isAndroid) void setAndroidLocale(locale.value);
  }

  /** Takes effect once the texts of the language are loaded. */
  async function setLocale(code: string): Promise<void> {
    const language = languageOf(code);
    if (!hasTexts(language)) await loadTexts(language);
    locale.value = code;
    useStoredValue<string>("locale").setLSValue(code);
    apply();
  }

  const followOtherWindows = ({ key }: StorageEvent) => {
    if (key === storageKey("locale")) void setLocale(currentLocale());
  };
  if (globalThis.window) useEventListener(window, "storage", followOtherWindows);

  return { locale, setLocale };
});

export function useTranslator() {
  const store = useLocaleStore();
  return {
    t: (key: TextKey, parameters?: TextParameters) => lookUp(key, store.locale, parameters),
    locale: computed(() => store.locale),
  };
}
