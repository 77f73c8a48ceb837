/** Opens addresses outside the application. */
import { registerPlugin } from "@capacitor/core";
import { isNative } from "./platform";

const Browser = registerPlugin<{ open(options: { url: string }): Promise<void> }>("Browser");

const openWindow = (url: string) => void window.open(url, "_blank", "noopener,noreferrer");

/** Must be called before any `await`: browsers allow a new window only right after a click. */
export async function openExternalUrl(url: string): Promise<void> {
  if (!url) return;
  if (!isNative) return openWindow(url);
  try {
    await Browser.open({ url });
  } catch (error) {
    console.warn("[openExternalUrl] Browser.open failed, falling back:", error);
    openWindow(url);
  }
}
