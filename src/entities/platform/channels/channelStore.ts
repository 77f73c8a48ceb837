import { defineStore } from "pinia";
import { computed, ref, shallowReactive, shallowRef } from "vue";
import { onAccountChange } from "#entities/platform/accountChange";
import { loadPlatform } from "#entities/platform/appInitializer";
import { signedInAddress } from "#entities/platform/instance";
import type { NodeRecord } from "#entities/platform/nodeFields";
import { useUserStore } from "#entities/platform/profiles/index";
import { createFeed, loadFeedPage, type Feed } from "./feed";
import { MergedList } from "./mergedList";
import { findNewestPost } from "./newestPost";
import { readChannel } from "./readChannel";
import { readStoredChannels, storeChannels } from "./storage";
import type { Channel } from "./types";

/** Asked for when no node tells the present one, or one that has long passed. */
const CHANNELS_RESET_HEIGHT = 4_675_546;
const PAGE = 20;
/** After that its author may have deleted a post: who opens the channel again doesn't find it any more. */
const FRESH_FOR_MS = 60_000;

const byActivity = (a: Channel, b: Channel): number => (b.lastContent?.time ?? 0) - (a.lastContent?.time ?? 0);

/** The accounts of the social network that the reader follows, the latest active first, and what they write. */
export const useChannelStore = defineStore("channel", () => {
  const channels = shallowRef<Channel[]>([]);
  const activeChannelAddress = ref<string | null>(null);
  const isLoadingChannels = ref(false);
  const hasMoreChannels = ref(true);
  const channelError = ref<string | null>(null);
  const isHydrated = ref(false);
  const feeds = shallowReactive(new Map<string, Feed>());
  /** What the proxies tell since it began anew. */
  let list: MergedList | undefined;
  /** Of these the newest posts are being compared. */
  let compared: NodeRecord[][] | undefined;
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
    const known = isNew ? 0 : platform.updateBlockHeight(0);
    return Math.max(known || (await platform.getBlockHeight()), CHANNELS_RESET_HEIGHT);
  }

  /** What was known before stays until the last page has come, so that no row goes away and comes back. */
  function createList(): MergedList {
    const before = channels.value;
    const created: MergedList = new MergedList("address", PAGE, () => {
      if (list !== created) return;
      hasMoreChannels.value = created.hasMore;
      isHydrated.value = true;
      const shown = new Map(channels.value.map((channel) => [channel.address, channel.lastContent]));
      const told = created.entries.flatMap((versions) => {
        const [latest] = versions.flatMap((entry) => readChannel(entry) ?? []).toSorted(byActivity);
        if (!latest) return [];
        const known = { ...latest, lastContent: shown.get(latest.address) ?? null }; // stays until it is compared
        return byActivity(known, latest) < 0 ? known : latest;
      });
      if (!told.length && before.length) return; // an empty answer is not believed
      const known = new Set(told.map(({ address }) => address));
      const rest = created.hasMore ? before.filter(({ address }) => !known.has(address)) : [];
      channels.value = [...told, ...rest].toSorted(byActivity);
      people.enqueueProfiles([...known]);
      correctNewest(created.entries).catch((error: unknown) =>
        console.warn("[channel-store] newest posts not compared:", error),
      );
      storeChannels(channels.value).catch((error: unknown) =>
        console.warn("[channel-store] persistChannels failed:", error),
      );
    });
    return created;
  }

  /** The next page of the list; with `reset` the first one, with which the list begins anew. Never rejects. */
  async function fetchChannels(reset = false): Promise<void> {
    const address = signedInAddress();
    if (!address || isLoadingChannels.value || !(reset || hasMoreChannels.value)) return;
    const asked = session;
    isLoadingChannels.value = true;
    channelError.value = null;
    try {
      if (reset || !list) list = createList();
      const [platform, height] = await Promise.all([loadPlatform(), heightNow(reset)]);
      if (asked !== session) return;
      await list.load({
        method: "getsubscribeschannels",
        parameters: (pages) => [address, height, pages, PAGE],
        read(answer) {
          platform.updateBlockHeight(Number(answer?.height) || 0);
          return answer?.channels;
        },
      });
    } catch (error) {
      console.warn("[channel-store] fetchChannels error:", error);
      if (asked === session) channelError.value = error instanceof Error ? error.message : String(error);
    } finally {
      if (asked === session) isLoadingChannels.value = false;
    }
  }

  async function correctNewest(told: NodeRecord[][]): Promise<void> {
    compared = told;
    const find = async (versions: NodeRecord[]) => [versions[0].address, await findNewestPost(versions)] as const;
    const newest = new Map(await Promise.all(told.map(find)));
    if (compared !== told) return;
    const correct = (channel: Channel): Channel => {
      const lastContent = newest.get(channel.address);
      return lastContent === undefined ? channel : { ...channel, lastContent };
    };
    channels.value = channels.value.map(correct).toSorted(byActivity);
    if (activeChannelAddress.value) setActiveChannel(activeChannelAddress.value); // asks for posts that it lacks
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
    const feed = feeds.get(address) ?? createFeed();
    feeds.set(address, feed);
    await loadFeedPage(feed, address, reset, heightNow);
  }

  /** Shows a channel. Its posts are asked for unless the newest one is there, and whoever opens it has just seen the others. */
  function setActiveChannel(address: string): void {
    const isOpen = activeChannelAddress.value === address;
    activeChannelAddress.value = address;
    const feed = feeds.get(address);
    const newest = channels.value.find((channel) => channel.address === address)?.lastContent;
    const hasNewest = !!feed?.posts.length && (!newest || feed.posts.some(({ txid }) => txid === newest.txid));
    if (!hasNewest) return void fetchPosts(address, true);
    if (isOpen || Math.abs(Date.now() - feed.askedAt) < FRESH_FOR_MS) return;
    void fetchPosts(address, true).then(() => (feed.postsError = null)); // nothing is missing without an answer
  }

  const clearActiveChannel = (): void => void (activeChannelAddress.value = null);

  function cleanup(): void {
    session = {};
    list = compared = undefined;
    channels.value = [];
    for (const feed of feeds.values()) feed.list = null;
    feeds.clear();
    clearActiveChannel();
    isLoadingChannels.value = isHydrated.value = false;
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
