/** Viewer for pictures and videos. It is loaded with the first chat that is opened. */
import { lazyComponent, cancelableLoading } from "#shared/lib/loading/lazyComponent";

export const MediaViewer = lazyComponent(() => import("./MediaViewer.vue"), cancelableLoading);
export { isViewable } from "./isViewable";
export { useGestures } from "./useGestures";
