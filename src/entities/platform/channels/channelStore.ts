import { defineStore } from "pinia";
import { computed, ref, shallowReactive, shallowRef } from "vue";
import { onAccountChange } from "#entities/platform/accountChange";
import { loadPlatform } from "#entities/platform/appInitializer";
import { signedInAddress } from "#entities/platform/legacyApp";
import { asRecord, readNumber, type NodeRecord } from "#entities/platform/nodeFields";
import { useUserStore } from "#entities/platform/profiles/index";
import { createFeed, loadFeedPage, type Feed } from "./feed";
import { MergedList } from "./mergedList";
import { findNewestPost } from "./newestPost";
import { readChannel } from "./readChannel";
import { readStoredChannels, storeChannels } from "./storage";
import type { Channel } from "./types";

/** The least height of the chain that requests name: the current one may still be unknown. */
const CHANNELS_RESET_HEIGHT = 4_675_546;
const PAGE_SIZE = 20;
/** When the channel is opened again after that, its posts are loaded again, since some may be deleted. */
const FEED_TTL_MS = 60_000;

const byActivity = (a: Channel, b: Channel): number => (b.lastContent?.time ?? 0) - (a.lastContent?.time ?? 0);

/**
 * The channel's entry in the list, as the proxy with the newest post has returned it; `versions` has one for each proxy.
 * The shown post stays if it is newer, until the newest post is verified.
 */
function readLatest(versions: NodeRecord[], shownPosts: Map<string, Channel["lastContent"]>): Channel | undefined {
  const [latest] = versions.flatMap((entry) => readChannel(entry) ?? []).toSorted(byActivity);
  if (!latest) return undefined;
  const withShownPost = { ...latest, lastContent: shownPosts.get(latest.address) ?? null };
  return byActivity(withShownPost, latest) < 0 ? withShownPost : latest;
}

/** The accounts of the social network that the user follows, the most recently active first, and their posts. */
export const useChannelStore = defineStore("channel", () => {
  const channels = shallowRef<Channel[]>([]);
  const activeChannelAddress = ref<string | null>(null);
  const isLoadingChannels = ref(false);
  const hasMoreChannels = ref(true);
  const channelError = ref<string | null>(null);
  const isHydrated = ref(false);
  const feeds = shallowReactive(new Map<string, Feed>());
  /** Merged from the proxies since the last reset. */
  let list: MergedList | undefined;
  /** The entries whose newest posts are being verified, each with the versions of all proxies. */
  let verifying: NodeRecord[][] | undefined;
  /** Replaced when the account changes, so that running requests can tell that their result is outdated. */
  let session = {};

  /** A single proxy may have made up the name and picture in the list, so those of the user store replace them. */
  const people = useUserStore();
  function withKnownProfile(channel: Channel): Channel {
    const { address } = channel;
    const { name, image } =
      people.users.get(address) ?? (people.hasNoProfile(address) ? { name: address, image: "" } : {});
    const isSame = name === undefined || (name === channel.name && image === channel.avatar);
    return isSame ? channel : { ...channel, name, avatar: image! };
  }
  const shownChannels = computed(() => channels.value.map(withKnownProfile));

  const activeFeed = computed(() => feeds.get(activeChannelAddress.value ?? ""));

  async function fetchHeight(forceReload = false): Promise<number> {
    const platform = await loadPlatform();
    const known = forceReload ? 0 : platform.updateBlockHeight(0);
    return Math.max(known || (await platform.getBlockHeight()), CHANNELS_RESET_HEIGHT);
  }

  /** Earlier channels stay until the last page is loaded, so that no row disappears and comes back. */
  function createList(): MergedList {
    const before = channels.value;
    const created: MergedList = new MergedList("address", PAGE_SIZE, () => {
      if (list !== created) return;
      hasMoreChannels.value = created.hasMore;
      isHydrated.value = true;
      const shownPosts = new Map(channels.value.map((channel) => [channel.address, channel.lastContent]));
      const loaded = created.entries.flatMap((versions) => readLatest(versions, shownPosts) ?? []);
      if (!loaded.length && before.length) return; // an empty list is probably an error
      const addresses = new Set(loaded.map(({ address }) => address));
      const rest = created.hasMore ? before.filter(({ address }) => !addresses.has(address)) : [];
      channels.value = [...loaded, ...rest].toSorted(byActivity);
      people.enqueueProfiles([...addresses]);
      verifyNewest(created.entries).catch((error: unknown) =>
        console.warn("[channel-store] newest posts not compared:", error),
      );
      storeChannels(channels.value).catch((error: unknown) =>
        console.warn("[channel-store] persistChannels failed:", error),
      );
    });
    return created;
  }

  /** Loads the next page of the list, or with `reset` starts again with the first one. Never rejects. */
  async function fetchChannels(reset = false): Promise<void> {
    const address = signedInAddress();
    if (!address || isLoadingChannels.value || !(reset || hasMoreChannels.value)) return;
    const started = session;
    isLoadingChannels.value = true;
    channelError.value = null;
    try {
      if (reset || !list) list = createList();
      const [platform, height] = await Promise.all([loadPlatform(), fetchHeight(reset)]);
      if (started !== session) return;
      await list.load({
        method: "getsubscribeschannels",
        parameters: (pages) => [address, height, pages, PAGE_SIZE],
        read(answer) {
          const { height: reported, channels: page } = asRecord(answer);
          platform.updateBlockHeight(readNumber(reported));
          return page;
        },
      });
    } catch (error) {
      console.warn("[channel-store] fetchChannels error:", error);
      if (started === session) channelError.value = error instanceof Error ? error.message : String(error);
    } finally {
      if (started === session) isLoadingChannels.value = false;
    }
  }

  async function verifyNewest(entries: NodeRecord[][]): Promise<void> {
    verifying = entries;
    const find = async (versions: NodeRecord[]) => [versions[0].address, await findNewestPost(versions)] as const;
    const newest = new Map(await Promise.all(entries.map(find)));
    if (verifying !== entries) return;
    const correct = (channel: Channel): Channel => {
      const lastContent = newest.get(channel.address);
      return lastContent === undefined ? channel : { ...channel, lastContent };
    };
    channels.value = channels.value.map(correct).toSorted(byActivity);
    if (activeChannelAddress.value) setActiveChannel(activeChannelAddress.value); // loads missing posts
  }

  /** Shows the stored channels once the account's database is open. Never rejects. */
  async function hydrateFromDatabase(): Promise<void> {
    if (isHydrated.value) return;
    const started = session;
    try {
      const stored = await readStoredChannels();
      if (!stored || started !== session || isHydrated.value) return;
      if (!channels.value.length) channels.value = stored;
      isHydrated.value = true;
    } catch (error) {
      console.warn("[channel-store] stored channels not read:", error);
    }
  }

  /** Loads the next page of a channel's posts, or with `reset` the newest ones. Never rejects. */
  async function fetchPosts(address: string, reset = false): Promise<void> {
    const feed = feeds.get(address) ?? createFeed();
    feeds.set(address, feed);
    await loadFeedPage(feed, address, reset, fetchHeight);
  }

  /** Opens a channel. Its posts are loaded unless the newest one is there and they were loaded recently. */
  function setActiveChannel(address: string): void {
    const isOpen = activeChannelAddress.value === address;
    activeChannelAddress.value = address;
    const feed = feeds.get(address);
    const newest = channels.value.find((channel) => channel.address === address)?.lastContent;
    const hasNewest = !!feed?.posts.length && (!newest || feed.posts.some(({ txid }) => txid === newest.txid));
    if (!hasNewest) return void fetchPosts(address, true);
    if (isOpen || Math.abs(Date.now() - feed.requestedAt) < FEED_TTL_MS) return;
    void fetchPosts(address, true).then(() => (feed.postsError = null)); // the known posts will do
  }

  const clearActiveChannel = (): void => void (activeChannelAddress.value = null);

  function cleanup(): void {
    session = {};
    list = undefined;
    verifying = undefined;
    channels.value = [];
    for (const feed of feeds.values()) feed.list = null;
    feeds.clear();
    clearActiveChannel();
    isLoadingChannels.value = false;
    isHydrated.value = false;
    hasMoreChannels.value = true;
    channelError.value = null;
  }
  onAccountChange(cleanup);

  return {
    channels: shownChannels,
    isLoadingChannels,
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
    isLoadingPosts: computed(() => !!activeFeed.value?.isLoading),
    postsError: computed(() => activeFeed.value?.postsError ?? null),
    lacksNewestPosts: computed(() => !!activeFeed.value?.postsError && activeFeed.value.lacksNewest),
    fetchPosts,
    setActiveChannel,
    clearActiveChannel,
    cleanup,
  };
});
