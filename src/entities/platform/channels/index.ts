/** Channels: the accounts of the social network that the user follows, and their posts. */
export { useChannelStore } from "./channelStore";
export { setChannelStorage, type StoredChannel } from "./storage";
export type { Channel, FeedPost } from "./types";
