import { useStoredValue } from "#shared/lib/storage/storedValue";

export const Theme = { dark: "black", light: "light" } as const;
export type Theme = (typeof Theme)[keyof typeof Theme];

export const systemTheme = (): Theme => (matchMedia("(prefers-color-scheme: dark)").matches ? Theme.dark : Theme.light);

/** The theme chosen on this device, if any. */
export function storedTheme(): Theme | undefined {
  const { value } = useStoredValue<string>("theme");
  return Object.values(Theme).find((theme) => theme === value);
}

export const showTheme = (theme: Theme) => document.documentElement.setAttribute("theme", theme);
