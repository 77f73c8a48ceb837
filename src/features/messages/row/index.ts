export { default as MessageRow } from "./MessageRow.vue";
export type { MessageItem } from "./types";
export { useTabStop } from "./useMessageFocus";
