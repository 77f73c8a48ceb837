/** Channels in the lists of the sidebar. `ChannelView.vue`, which shows one, comes when the first is opened. */
export { default as ChannelList } from "./ChannelList.vue";
export { default as ChannelRow } from "./ChannelRow.vue";
export { openChannel } from "./openChannel";
export { useChannelNews } from "./useChannelNews";
