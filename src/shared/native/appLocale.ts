import { registerPlugin } from "@capacitor/core";

/** The Android shell's own plugin that gives its native screens the application's language. */
const AppLocale = registerPlugin<{ setLocale(options: { locale: string }): Promise<void> }>("AppLocale");

/** The page has its language already, so a failure changes nothing here. */
export const setAndroidLocale = (locale: string) => AppLocale.setLocale({ locale }).catch(() => {});
