/** The messages of the open conversation. */
export { default as DayLabel } from "./DayLabel.vue";
export { default as MessageList } from "./MessageList.vue";
export { default as MessageSkeleton } from "./MessageSkeleton.vue";
export { default as ToNewestButton } from "./ToNewestButton.vue";
