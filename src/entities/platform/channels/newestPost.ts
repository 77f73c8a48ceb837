import { loadPlatform } from "../appInitializer";
import { asRecord, readText, type NodeRecord } from "../nodeFields";
import { readFeedPost } from "./readChannel";
import type { FeedPost } from "./types";

/** When it was signed. What a proxy says of that may be made up. */
async function signedAt(txid: string): Promise<number> {
  const { provenOutputs } = (await loadPlatform()).actions;
  return provenOutputs.transaction(txid).then(
    ({ nTime }) => Number(nTime),
    () => 0,
  );
}

/** The newest of the posts that proxies name as a channel's last, if it is its author's, and with their words. */
export async function findNewestPost(versions: NodeRecord[]): Promise<FeedPost | null> {
  const { cachePost, findTruePost, getCachedPost } = await import("../posts/index");
  const named = new Map(versions.map(({ lastContent }) => [readText(asRecord(lastContent).txid), lastContent]));
  const read = async ([txid, entry]: [string, unknown]): Promise<FeedPost[]> => {
    cachePost(entry);
    const found = txid ? await findTruePost(txid) : null;
    const post = found === undefined ? getCachedPost(txid) : found;
    return post?.address === versions[0].address ? [{ ...readFeedPost(asRecord(entry)), ...found }] : [];
  };
  const posts = (await Promise.all([...named].map(read))).flat();
  if (posts.length < 2) return posts[0] ?? null;
  const times = await Promise.all(posts.map(({ txid }) => signedAt(txid)));
  return posts[times.indexOf(Math.max(...times))];
}
