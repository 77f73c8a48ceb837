/** The posts of one channel, newest first, page by page. */
import { shallowReactive } from "vue";
import { asRecord, type NodeRecord } from "#entities/platform/nodeFields";
import { MergedList } from "./mergedList";
import { readFeedPost } from "./readChannel";
import type { FeedPost } from "./types";

const PAGE_SIZE = 10;

export const createFeed = () =>
  shallowReactive({
    posts: [] as FeedPost[],
    /** Merged from the proxies since the newest posts were last requested. */
    list: null as MergedList | null,
    /** When the newest posts were last requested, in ms. */
    requestedAt: 0,
    isLoading: false,
    hasMorePosts: true,
    postsError: null as string | null,
    /** The first page has failed, so the newest posts may be missing. */
    lacksNewest: false,
  });
export type Feed = ReturnType<typeof createFeed>;

/** The list, followed by the known posts after it. Without these if there may be a gap in between. */
function appendKnown(loaded: FeedPost[], known: FeedPost[]): FeedPost[] {
  const ids = new Set(loaded.map(({ txid }) => txid));
  const overlap = known.findIndex(({ txid }) => txid === loaded.at(-1)?.txid);
  return overlap < 0 ? loaded : [...loaded, ...known.slice(overlap).filter(({ txid }) => !ids.has(txid))];
}

/** Creates a list that shows its posts in the feed as they arrive. The known posts stay in place meanwhile. */
function createList(feed: Feed, address: string): MergedList {
  // loaded only now, since the first screen doesn't need this code
  const loadingPosts = import("#entities/platform/posts/index");
  const known = feed.posts;
  const isKnown = ({ txid }: NodeRecord) => known.some((post) => post.txid === txid);
  const signed = new Map<unknown, boolean>();
  const list: MergedList = new MergedList("txid", PAGE_SIZE, async () => {
    const { cachePost, isSignedByAuthor, loadMyPostScore } = await loadingPosts;
    const show = () => {
      if (feed.list !== list) return;
      const shown = new Set(feed.posts.map(({ txid }) => txid));
      const isOwn = (entry: NodeRecord) => entry.address === address && signed.get(entry.txid) !== false;
      const entries = list.entries.map(([entry]) => entry).filter(isOwn);
      for (const entry of entries) {
        if (shown.has(String(entry.txid))) continue;
        cachePost(entry);
        void loadMyPostScore(String(entry.txid)); // in one batch, before each card requests its own
      }
      feed.hasMorePosts = list.hasMore;
      // a lagging proxy may lack posts that the next one returns
      if (known.length && entries.every(isKnown) && (list.isAwaitingOthers || !entries.length)) return;
      const loaded = entries.map(readFeedPost);
      feed.posts = list.hasMore ? appendKnown(loaded, known) : loaded;
    };
    show();
    const check = async ({ txid }: NodeRecord) =>
      void signed.set(txid, await isSignedByAuthor({ txid: String(txid), address }));
    const unchecked = list.unconfirmed.filter(({ txid }) => !signed.has(txid));
    if (unchecked.length) void Promise.all(unchecked.map(check)).then(show); // a single proxy could make them up
  });
  return list;
}

/**
 * Loads the next page, or with `reset` the first one, while the known posts stay in place. The result is dropped if the
 * feed has another list by then, or none. Never rejects.
 */
export async function loadFeedPage(
  feed: Feed,
  address: string,
  reset: boolean,
  heightNow: () => Promise<number>,
): Promise<void> {
  if (!reset && (feed.isLoading || !feed.hasMorePosts)) return;
  feed.isLoading = true;
  feed.postsError = null;
  if (reset) feed.requestedAt = Date.now();
  if (reset || !feed.list) feed.list = createList(feed, address);
  const { list } = feed;
  try {
    const height = await heightNow();
    await list.load({
      method: "getprofilefeed",
      parameters: (_pages, last) => [height, last, PAGE_SIZE, "", [], [], [], [], [], "", address],
      read: (answer) => (Array.isArray(answer) ? answer : asRecord(answer).contents),
    });
  } catch (error) {
    console.warn("[channel-store] fetchPosts error:", error);
    if (feed.list !== list) return;
    feed.postsError = error instanceof Error ? error.message : String(error);
    feed.lacksNewest = reset;
  } finally {
    if (feed.list === list) feed.isLoading = false;
  }
}
