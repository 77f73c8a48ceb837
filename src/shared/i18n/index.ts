/**
 * Texts in the user's language. Components take `t` from `useTranslator`, which follows a change of language; other code
 * calls `translate`. A key that no dictionary has is returned as it is.
 */
import { defineStore } from "pinia";
import { computed, ref } from "vue";
import { setAndroidLocale } from "#shared/native/appLocale";
import { isAndroid } from "#shared/native/platform";
import { useStoredValue } from "#shared/lib/storedValue";
import { en } from "./en";
import { ru } from "./ru";

export type Dictionary = Record<string, string>;
/** Values for the placeholders of a text: "{count}" is replaced by `count`. */
export type TextParameters = Record<string, string | number>;

export const dictionaries: { en: Dictionary; ru: Dictionary } = { en, ru };

const browserLocale = () => (globalThis.navigator?.language?.startsWith("ru") ? "ru" : "en");

/** The language chosen by the user, else that of the browser. */
function currentLocale(): string {
  try {
    return useStoredValue<string>("locale").value ?? browserLocale();
  } catch {
    return browserLocale(); // storage is blocked
  }
}

function lookUp(key: string, locale: string, parameters: TextParameters = {}): string {
  const dictionary = Object.hasOwn(dictionaries, locale) ? dictionaries[locale as "en" | "ru"] : en;
  const text = dictionary[key] ?? dictionaries.en[key] ?? key;
  return Object.entries(parameters).reduce(
    (filled, [name, value]) => filled.replaceAll(`{${name}}`, () => `${value}`),
    text,
  );
}

export const translate = (key: string, parameters?: TextParameters) => lookUp(key, currentLocale(), parameters);

export const useLocaleStore = defineStore("locale", () => {
  const locale = ref(currentLocale());
  apply();

  function apply(): void {
    document.documentElement.lang = locale.value;
    if (isAndroid) void setAndroidLocale(locale.value);
  }

  function setLocale(code: string): void {
    locale.value = code;
    useStoredValue<string>("locale").setLSValue(code);
    apply();
  }

  return { locale, setLocale };
});

export function useTranslator() {
  const store = useLocaleStore();
  return {
    t: (key: string, parameters?: TextParameters) => lookUp(key, store.locale, parameters),
    locale: computed(() => store.locale),
  };
}
