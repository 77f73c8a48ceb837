/** Loads posts, and caches them for the page. */
import { shallowReactive } from "vue";
import { onAccountChange } from "#entities/platform/accountChange";
import { loadPlatform } from "#entities/platform/appInitializer";
import { askAll } from "#entities/platform/node/quorum";
import { asRecord } from "#entities/platform/nodeFields";
import { batched } from "#entities/platform/lib/batch";
import { readPost } from "./readPost";
import type { Post } from "./types";

const BATCH_MS = 10;
export const POSTS_BY_ID = "getrawtransactionwithmessagebyid";

const createCache = () => shallowReactive(new Map<string, Post>());
let posts = createCache();
onAccountChange(() => (posts = createCache())); // posts contain the user's ratings

export const getCachedPost = (txid: string): Post | null => posts.get(txid) ?? null;

export const cachedPosts = () => posts;

/** Caches a post from the entry of a feed, unless it is cached already. */
export function cachePost(entry: unknown): void {
  const record = asRecord(entry);
  const { txid } = record;
  if (typeof txid !== "string" || !txid || posts.has(txid)) return;
  const post = readPost(record, txid, record);
  if (post) posts.set(txid, post);
}

/** The posts in a node's answer, by id. Null for deleted ones. */
export function readAnswer(answer: unknown, txids: string[]): Map<string, Post | null> {
  const records = [answer].flat().map(asRecord);
  const found = new Map<string, Post | null>();
  for (const txid of txids) {
    const record = txids.length === 1 ? records[0] : records.find((one) => one.txid === txid);
    if (record && Object.keys(record).length) found.set(txid, readPost(record, txid));
  }
  return found;
}

const fetchPost = batched(BATCH_MS, async (txids) => {
  const known = posts;
  const api = await (await loadPlatform()).readyApi();
  const found = readAnswer(await api.rpc(POSTS_BY_ID, [txids]), txids);
  return async (txid: string): Promise<Post | null> => {
    let post = found.get(txid);
    if (!post) {
      const answers = await askAll(api, POSTS_BY_ID, [[txid]]); // the first proxy may lag or hide the post
      [post] = answers.flatMap((answer) => readAnswer(answer, [txid]).get(txid) ?? []);
    }
    if (post) known.set(txid, post);
    return post ?? null;
  };
});

/** Null when the post does not exist or was deleted. Throws when no node responds. */
export const loadPost = async (txid: string): Promise<Post | null> => posts.get(txid) ?? fetchPost(txid);
