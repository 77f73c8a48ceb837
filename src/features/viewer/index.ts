/** Pictures and videos over the whole window, one at a time. The viewer comes with the first chat that is opened. */
import { lazyComponent, cancelableLoading } from "#shared/lib/loading/lazyComponent";

export const MediaViewer = lazyComponent(() => import("./MediaViewer.vue"), cancelableLoading);
export { isViewable } from "./isViewable";
export { useGestures } from "./useGestures";
