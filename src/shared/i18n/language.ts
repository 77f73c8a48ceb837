/** Which language is in use. */
import { useStoredValue } from "#shared/lib/storage/storedValue";

export const languages = ["en", "ru"] as const;
export type Language = (typeof languages)[number];

/** Whether the language has texts of its own. */
export const isSupportedLocale = (code?: string): code is Language => languages.includes(code as Language);

export const languageOf = (locale: string): Language => (isSupportedLocale(locale) ? locale : "en");

const browserLocale = () => languages.find((code) => globalThis.navigator?.language?.startsWith(code)) ?? "en";

/** The language chosen by the user, else that of the browser. */
export const currentLocale = (): string => useStoredValue<string>("locale").value ?? browserLocale();
