import type { en } from "./en/index";

/** A text, or its forms by number: one and other in English; one, few and many in Russian. `count` or `n` decides. */
export type Text = string | readonly string[];
export type TextKey = keyof typeof en;
export type Dictionary = Record<TextKey, Text>;
