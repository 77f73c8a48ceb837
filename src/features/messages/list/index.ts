/** The messages of the open conversation. */
export { default as MessageList } from "./MessageList.vue";
export { default as MessageSkeleton } from "./MessageSkeleton.vue";
