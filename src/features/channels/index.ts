/** Channels among the conversations. `ChannelList.vue` and `ChannelView.vue` come when they are wanted. */
export { default as ChannelRow } from "./ChannelRow.vue";
export { openChannel } from "./openChannel";
export { useChannelNews } from "./useChannelNews";
