/** What stands beside a conversation. */
export { default as ChatInfoGallery } from "./gallery/ChatInfoGallery.vue";
export { default as SidePanel } from "./SidePanel.vue";
