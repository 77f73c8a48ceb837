import type { InjectionKey } from "vue";

/**
 * Called with the "Read more" button before the rest of the text replaces it, to keep the scroll position and the focus.
 */
export const beforeExpandKey: InjectionKey<(button: HTMLElement) => void> = Symbol("before expand");
