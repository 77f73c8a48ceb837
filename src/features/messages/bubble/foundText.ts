import type { InjectionKey, Ref } from "vue";

/** The text that the user searches for in the conversation. Messages highlight it. */
export const foundTextKey: InjectionKey<Readonly<Ref<string>>> = Symbol("found text");
