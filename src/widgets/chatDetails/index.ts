/** The panel beside a conversation. */
export { default as ChatInfoPanel } from "./info/ChatInfoPanel.vue";
export { default as UserProfilePanel } from "./info/UserProfilePanel.vue";
export { default as SidePanel } from "./SidePanel.vue";
