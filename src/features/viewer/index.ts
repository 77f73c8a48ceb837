/** Pictures and videos over the whole window, one at a time. The viewer comes with the first chat that is opened. */
import { laterComponent, nothingYet } from "#shared/lib/loading/lazyComponent";

export const MediaViewer = laterComponent(() => import("./MediaViewer.vue"), nothingYet);
export { isViewable } from "./isViewable";
export { useGestures } from "./useGestures";
