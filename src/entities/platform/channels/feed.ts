/** The posts of one channel, newest first, page by page. */
import { shallowReactive } from "vue";
import { asRecord, type NodeRecord } from "#entities/platform/nodeFields";
import { MergedList } from "./mergedList";
import { readFeedPost } from "./readChannel";
import type { FeedPost } from "./types";

const PAGE = 10;

export const createFeed = () =>
  shallowReactive({
    posts: [] as FeedPost[],
    /** What the proxies tell since the newest posts were last asked for. */
    list: null as MergedList | null,
    /** When that was. */
    askedAt: 0,
    isLoading: false,
    hasMorePosts: true,
    postsError: null as string | null,
    /** It was the first page that failed: the newest posts may be missing. */
    lacksNewest: false,
  });
export type Feed = ReturnType<typeof createFeed>;

/** The list, and behind it the known posts that follow. Where posts between are missing, none do. */
function joinKnown(told: FeedPost[], known: FeedPost[]): FeedPost[] {
  const ids = new Set(told.map(({ txid }) => txid));
  const overlap = known.findIndex(({ txid }) => txid === told.at(-1)?.txid);
  return overlap < 0 ? told : [...told, ...known.slice(overlap).filter(({ txid }) => !ids.has(txid))];
}

/**
 * Loads the next page; with `reset` the first one, while the known posts stay until it has come. Nobody wants it any more once the
 * feed has another list, or none. Never rejects.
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
  if (reset) feed.askedAt = Date.now();
  // the first screen needs no posts
  const loadingPosts = import("#entities/platform/posts/index");
  const known = feed.posts;
  const isKnown = ({ txid }: NodeRecord) => known.some((post) => post.txid === txid);
  const createList = () => {
    const signed = new Map<unknown, boolean>();
    const created: MergedList = new MergedList("txid", PAGE, async () => {
      const { cachePost, isSignedByAuthor, loadMyPostScore } = await loadingPosts;
      const show = () => {
        if (feed.list !== created) return;
        const shown = new Set(feed.posts.map(({ txid }) => txid));
        const isOwn = (entry: NodeRecord) => entry.address === address && signed.get(entry.txid) !== false;
        const entries = created.entries.map(([entry]) => entry).filter(isOwn);
        for (const entry of entries) {
          if (shown.has(String(entry.txid))) continue;
          cachePost(entry);
          void loadMyPostScore(String(entry.txid)); // all with one call, before the cards ask one by one
        }
        feed.hasMorePosts = created.hasMore;
        // a proxy that is behind lacks posts which the next one tells
        if (known.length && entries.every(isKnown) && (created.isAwaited || !entries.length)) return;
        const told = entries.map(readFeedPost);
        feed.posts = created.hasMore ? joinKnown(told, known) : told;
      };
      show();
      const check = async ({ txid }: NodeRecord) =>
        void signed.set(txid, await isSignedByAuthor({ txid: String(txid), address }));
      const unchecked = created.doubtful.filter(({ txid }) => !signed.has(txid));
      if (unchecked.length) void Promise.all(unchecked.map(check)).then(show); // one proxy could make some up
    });
    return created;
  };
  const list = (feed.list = (!reset && feed.list) || createList());
  try {
    const height = await heightNow();
    await list.load({
      method: "getprofilefeed",
      parameters: (_pages, last) => [height, last, PAGE, "", [], [], [], [], [], "", address],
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
