import type { InjectionKey, Ref } from "vue";

/** What is searched for in the conversation: the texts mark it. */
export const foundTextKey: InjectionKey<Readonly<Ref<string>>> = Symbol("found text");
