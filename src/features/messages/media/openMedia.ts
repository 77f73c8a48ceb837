import type { InjectionKey } from "vue";
import type { DisplayMessage } from "#entities/chat/types";

/** Provided by whoever shows a conversation and can show its pictures large. Without it they are no buttons. */
export const openMediaKey: InjectionKey<(message: DisplayMessage) => void> = Symbol("open media");
