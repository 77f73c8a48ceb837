/** The list of conversations and what stands around it. */
export { default as AccountBar } from "./AccountBar.vue";
export { default as ChatStartNotice } from "./ChatStartNotice.vue";
export { default as ConnectionStatusHeader } from "./ConnectionStatusHeader.vue";
export { default as MissingKeysNotice } from "./MissingKeysNotice.vue";
export { default as RoomList } from "./RoomList.vue";
