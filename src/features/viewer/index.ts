/** Pictures and videos over the whole window, one at a time. */
export { default as MediaViewer } from "./MediaViewer.vue";
export { isViewable } from "./isViewable";
export { useGestures } from "./useGestures";
