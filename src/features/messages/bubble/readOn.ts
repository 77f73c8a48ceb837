import type { InjectionKey } from "vue";

/** Called with a button just before it gives way to the rest of its message: who reads on keeps the place, and the focus. */
export const readOnKey: InjectionKey<(button: HTMLElement) => void> = Symbol("read on");
