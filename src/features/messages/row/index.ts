export { default as MessageRow } from "./MessageRow.vue";
export type { MessageItem } from "./messageItem";
export { useTabStop } from "./useMessageFocus";
