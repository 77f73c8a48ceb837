/** Phones only. The start waits for it: coming later, it would push the buttons away from under the finger. */
export const loadDownloadBanner = () => import("./AppDownloadBanner.vue");
