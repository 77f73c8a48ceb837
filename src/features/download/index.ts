import { shallowRef, type Component } from "vue";
import { isPhoneBrowser } from "#shared/native/platform";

/** The page is first drawn with it: coming later, it would push the buttons away from under the finger. */
export const downloadBanner = shallowRef<Component>();

export async function loadDownloadBanner(): Promise<void> {
  if (!isPhoneBrowser) return;
  try {
    downloadBanner.value = (await import("./AppDownloadBanner.vue")).default;
  } catch {
    // nobody misses it
  }
}
