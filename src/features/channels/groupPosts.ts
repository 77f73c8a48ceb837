import type { FeedPost } from "#entities/platform/channels/index";

/** Posts in the groups in which they came. Groups that are there already stay the same, whatever comes at either end. */
export function groupPosts(posts: FeedPost[], groups: FeedPost[][] = []): FeedPost[][] {
  const known = groups.flat();
  const start = posts.findIndex(({ txid }) => txid === known[0]?.txid);
  const isKept = start >= 0 && known.every(({ txid }, i) => txid === posts[start + i]?.txid);
  const all = isKept ? [posts.slice(0, start), ...groups, posts.slice(start + known.length)] : [posts];
  return all.filter((group) => group.length);
}
