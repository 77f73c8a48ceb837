/**
 * Channels of the social network. `ChannelList.vue` and `ChannelView.vue` are imported directly, so that they load lazily.
 */
export { default as ChannelRow } from "./ChannelRow.vue";
export { openChannel } from "./openChannel";
export { useChannelUpdates } from "./useChannelUpdates";
