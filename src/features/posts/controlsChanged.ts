import type { InjectionKey } from "vue";

/** A list that is one stop of the Tab key is told when a card in it has got its buttons, which come late. */
export const controlsChangedKey: InjectionKey<() => void> = Symbol("controlsChanged");
