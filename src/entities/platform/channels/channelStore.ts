import { defineStore } from "pinia";
import { computed, ref, shallowReactive, shallowRef } from "vue";
import { onAccountChange } from "../accountChange";
import { loadPlatform } from "../appInitializer";
import { signedInAddress } from "../instance";
import { asRecord, type NodeRecord } from "../nodeFields";
import { useUserStore } from "../profiles/index";
import { createFeed, loadFeedPage, type Feed } from "./feed";
import { readChannel } from "./readChannel";
import { readStoredChannels, storeChannels } from "./storage";
import type { Channel } from "./types";

/** Asked for when no node tells the present one, or one that has long passed. */
const CHANNELS_RESET_HEIGHT = 4_675_546;
const PAGE = 20;

/** The accounts of the social network that the reader follows, the latest active first, and what they write. */
export const useChannelStore = defineStore("channel", () => {
  const channels = shallowRef<Channel[]>([]);
  const activeChannelAddress = ref<string | null>(null);
  const isLoadingChannels = ref(false);
  const channelsPage = ref(0);
  const hasMoreChannels = ref(true);
  const channelError = ref<string | null>(null);
  const isHydrated = ref(false);
  const feeds = shallowReactive(new Map<string, Feed>());
  /** So many of the list's first channels are from the pages since it began anew. */
  let confirmed = 0;
  /** Replaced when the account changes: what was asked for before is not wanted any more. */
  let session = {};

  /** The list is one server's word. Who its people are, the store of people knows better. */
  const people = useUserStore();
  function asKnown(channel: Channel): Channel {
    const { address } = channel;
    const { name, image } = people.users.get(address) ?? (people.hasNone(address) ? { name: address, image: "" } : {});
    const isSame = name === undefined || (name === channel.name && image === channel.avatar);
    return isSame ? channel : { ...channel, name, avatar: image! };
  }
  const shownChannels = computed(() => channels.value.map(asKnown));

  const activeFeed = computed(() => feeds.get(activeChannelAddress.value ?? ""));

  async function heightNow(isNew = false): Promise<number> {
    const platform = await loadPlatform();
    const known = isNew ? 0 : platform.hearBlockHeight(0);
    return Math.max(known || (await platform.getBlockHeight()), CHANNELS_RESET_HEIGHT);
  }

  /**
   * The next page of the list; with `reset` the first one, with which the list begins anew. What was known before stays
   * behind it until the last page has come, so that no row goes away and comes back. Never rejects.
   */
  async function fetchChannels(reset = false): Promise<void> {
    const address = signedInAddress();
    if (!address || isLoadingChannels.value || !(reset || hasMoreChannels.value)) return;
    const asked = session;
    isLoadingChannels.value = true;
    channelError.value = null;
    try {
      const page = reset ? 0 : channelsPage.value;
      const [platform, height] = await Promise.all([loadPlatform(), heightNow(reset)]);
      const answer = await platform.getSubscribesChannels(address, height, page, PAGE);
      if (asked !== session) return;
      platform.hearBlockHeight(answer.height);

      const before = reset ? [] : channels.value.slice(0, confirmed);
      const known = new Set(before.map((channel) => channel.address));
      const isNew = (channel: Channel | null): channel is Channel =>
        !!channel && !known.has(channel.address) && !!known.add(channel.address);
      const added = answer.channels.map(readChannel).filter(isNew);
      channelsPage.value = page + 1;
      hasMoreChannels.value = answer.channels.length >= PAGE;
      isHydrated.value = true;
      if (reset && !added.length && channels.value.length) return; // an empty answer is not believed
      const rest = hasMoreChannels.value ? channels.value.filter((channel) => !known.has(channel.address)) : [];
      channels.value = [...before, ...added, ...rest];
      confirmed = before.length + added.length;
      people.enqueueProfiles(added.map(({ address: author }) => author));
      for (const entry of answer.channels)
        checkNewest(entry).catch((error: unknown) => console.warn("[channel-store] newest post not compared:", error));
      const isWhole = reset || !hasMoreChannels.value;
      await storeChannels(isWhole ? channels.value : added, isWhole ? 0 : before.length).catch((error: unknown) =>
        console.warn("[channel-store] persistChannels failed:", error),
      );
    } catch (error) {
      console.warn("[channel-store] fetchChannels error:", error);
      if (asked === session) channelError.value = error instanceof Error ? error.message : String(error);
    } finally {
      if (asked === session) isLoadingChannels.value = false;
    }
  }

  /** A channel's newest post stays in the list only if it is its author's, and with their words. */
  async function checkNewest({ address, lastContent }: NodeRecord): Promise<void> {
    const { txid } = asRecord(lastContent);
    if (typeof txid !== "string") return;
    const asked = session;
    const { cachePost, findTruePost, getCachedPost } = await import("../posts/index");
    cachePost(lastContent);
    const found = await findTruePost(txid);
    const post = found === undefined ? getCachedPost(txid) : found;
    if (asked !== session || (found === undefined && post?.address === address)) return;
    const correct = (channel: Channel): Channel => {
      if (channel.address !== address || channel.lastContent?.txid !== txid) return channel;
      return { ...channel, lastContent: post?.address === address ? { ...channel.lastContent, ...post } : null };
    };
    channels.value = channels.value.map(correct);
  }

  /** Shows what was stored, once, as soon as the account's database is open. Never rejects. */
  async function hydrateFromDatabase(): Promise<void> {
    if (isHydrated.value) return;
    const asked = session;
    try {
      const stored = await readStoredChannels();
      if (!stored || asked !== session || isHydrated.value) return;
      if (!channels.value.length) channels.value = stored;
      isHydrated.value = true;
    } catch (error) {
      console.warn("[channel-store] stored channels not read:", error);
    }
  }

  /** The next page of a channel's posts; with `reset` the newest ones. Never rejects. */
  async function fetchPosts(address: string, reset = false): Promise<void> {
    const asked = session;
    const feed = feeds.get(address) ?? createFeed();
    feeds.set(address, feed);
    await loadFeedPage(feed, address, reset, heightNow, () => asked === session);
  }

  /** Shows a channel. Its posts are asked for unless the newest one is there. */
  function setActiveChannel(address: string): void {
    activeChannelAddress.value = address;
    const posts = feeds.get(address)?.posts ?? [];
    const newest = channels.value.find((channel) => channel.address === address)?.lastContent;
    const isFresh = posts.length && (!newest || posts.some(({ txid }) => txid === newest.txid));
    if (!isFresh) void fetchPosts(address, true);
  }

  const clearActiveChannel = (): void => void (activeChannelAddress.value = null);

  function cleanup(): void {
    session = {};
    confirmed = 0;
    channels.value = [];
    feeds.clear();
    clearActiveChannel();
    isLoadingChannels.value = isHydrated.value = false;
    channelsPage.value = 0;
    hasMoreChannels.value = true;
    channelError.value = null;
  }
  onAccountChange(cleanup);

  return {
    channels: shownChannels,
    isLoadingChannels,
    channelsPage,
    hasMoreChannels,
    channelError,
    isHydrated,
    fetchChannels,
    hydrateFromDatabase,

    activeChannelAddress,
    activeChannel: computed(
      () => shownChannels.value.find(({ address }) => address === activeChannelAddress.value) ?? null,
    ),
    activePosts: computed(() => activeFeed.value?.posts ?? []),
    activeHasMorePosts: computed(() => activeFeed.value?.hasMorePosts ?? !!activeChannelAddress.value),
    isLoadingPosts: computed(() => !!activeFeed.value?.load),
    postsError: computed(() => activeFeed.value?.postsError ?? null),
    lacksNewestPosts: computed(() => !!activeFeed.value?.postsError && activeFeed.value.lacksNewest),
    fetchPosts,
    setActiveChannel,
    clearActiveChannel,
    cleanup,
  };
});
