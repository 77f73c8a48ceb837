import { asRecord, readText, type NodeRecord } from "#entities/platform/nodeFields";
import { readFeedPost } from "./readChannel";
import type { FeedPost } from "./types";

/**
 * The newest post of a channel, whose entry each proxy has returned in its own version. These may name different posts, so
 * each post is verified first.
 */
export async function findNewestPost(versions: NodeRecord[]): Promise<FeedPost | null> {
  const { cachePost, verifyPost, getCachedPost } = await import("#entities/platform/posts/index");
  const named = new Map(versions.map(({ lastContent }) => [readText(asRecord(lastContent).txid), lastContent]));
  const read = async ([txid, entry]: [string, unknown]): Promise<FeedPost[]> => {
    cachePost(entry);
    // undefined if the entry is correct, null if no version can be trusted
    const correction = txid ? await verifyPost(txid) : null;
    const post = correction === undefined ? getCachedPost(txid) : correction;
    return post?.address === versions[0].address ? [{ ...readFeedPost(asRecord(entry)), ...post }] : [];
  };
  const posts = (await Promise.all([...named].map(read))).flat();
  return posts.toSorted((a, b) => b.time - a.time)[0] ?? null;
}
