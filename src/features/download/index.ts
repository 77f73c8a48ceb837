import { shallowRef, type Component } from "vue";
import { isPhoneBrowser } from "#shared/native/platform";

/** Loaded before the page is first rendered: appearing later, the banner would move the buttons. */
export const downloadBanner = shallowRef<Component>();

export async function loadDownloadBanner(): Promise<void> {
  if (!isPhoneBrowser) return;
  try {
    downloadBanner.value = (await import("./AppDownloadBanner.vue")).default;
  } catch {
    // the page works without the banner
  }
}
