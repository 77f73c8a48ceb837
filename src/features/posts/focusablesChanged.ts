import type { InjectionKey } from "vue";

/** Notifies a list with a roving tabindex that a post's buttons were rendered, so that it can update their tabindex. */
export const focusablesChangedKey: InjectionKey<() => void> = Symbol("focusables changed");
