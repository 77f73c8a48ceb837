/** The posts of one channel, newest first, page by page. */
import { shallowReactive } from "vue";
import { loadPlatform } from "../appInitializer";
import { readFeedPost } from "./readChannel";
import type { FeedPost } from "./types";

const PAGE = 10;

export interface Feed {
  posts: FeedPost[];
  /** The last post that was loaded: the next page begins behind it. */
  postsStartTxid: string;
  hasMorePosts: boolean;
  postsError: string | null;
  /** It was the first page that failed: the newest posts may be missing. */
  lacksNewest: boolean;
  /** The one load that counts; answers to earlier ones are too old. */
  load: symbol | null;
}

export const createFeed = (): Feed =>
  shallowReactive({
    posts: [],
    postsStartTxid: "",
    hasMorePosts: true,
    postsError: null,
    lacksNewest: false,
    load: null,
  });

/** Puts the newest page before the known posts that follow it, or in place of them where posts between are missing. */
function renew(feed: Feed, page: FeedPost[], isWhole: boolean): void {
  const last = page.at(-1)?.txid ?? "";
  const overlap = isWhole ? -1 : feed.posts.findIndex(({ txid }) => txid === last);
  if (overlap < 0) Object.assign(feed, { posts: page, postsStartTxid: last, hasMorePosts: !isWhole });
  else feed.posts = [...page, ...feed.posts.slice(overlap + 1)];
}

function extend(feed: Feed, page: FeedPost[], isLast: boolean): void {
  const known = new Set(feed.posts.map(({ txid }) => txid));
  const added = page.filter(({ txid }) => !known.has(txid));
  feed.posts = [...feed.posts, ...added];
  feed.postsStartTxid = page.at(-1)?.txid ?? feed.postsStartTxid;
  feed.hasMorePosts = !isLast && added.length > 0; // a node that repeats itself would be asked without end
}

/**
 * Loads the next page; with `reset` the first one, while the known posts stay until it has come. `isCurrent` tells whether
 * anybody still wants it. Never rejects.
 */
export async function loadFeedPage(
  feed: Feed,
  address: string,
  reset: boolean,
  heightNow: () => Promise<number>,
  isCurrent: () => boolean,
): Promise<void> {
  if (!reset && (feed.load || !feed.hasMorePosts)) return;
  const load = (feed.load = Symbol(address));
  feed.postsError = null;
  const isWanted = () => feed.load === load && isCurrent();
  try {
    const startTxid = reset ? "" : feed.postsStartTxid;
    // the first screen needs no posts
    const [platform, { cachePost, loadMyPostScore }, height] = await Promise.all([
      loadPlatform(),
      import("../posts/index"),
      heightNow(),
    ]);
    const page = await platform.getProfileFeed(address, { height, startTxid, count: PAGE });
    if (!isWanted()) return;
    const entries = page.filter(({ txid }) => txid);
    for (const entry of entries) {
      cachePost(entry);
      void loadMyPostScore(String(entry.txid)); // all with one call, before the cards ask one by one
    }
    (reset ? renew : extend)(feed, entries.map(readFeedPost), page.length < PAGE);
  } catch (error) {
    console.warn("[channel-store] fetchPosts error:", error);
    if (!isWanted()) return;
    feed.postsError = error instanceof Error ? error.message : String(error);
    feed.lacksNewest = reset;
  } finally {
    if (feed.load === load) feed.load = null;
  }
}
