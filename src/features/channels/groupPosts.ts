import type { FeedPost } from "#entities/platform/channels/index";

/**
 * Puts new posts at either end into groups of their own. Existing groups stay the same objects, and aren't rendered again.
 * After any other change, all posts form one group.
 */
export function groupPosts(posts: FeedPost[], groups: FeedPost[][] = []): FeedPost[][] {
  const grouped = groups.flat();
  const start = posts.findIndex(({ txid }) => txid === grouped[0]?.txid);
  const isExtended = start >= 0 && grouped.every(({ txid }, i) => txid === posts[start + i]?.txid);
  const all = isExtended ? [posts.slice(0, start), ...groups, posts.slice(start + grouped.length)] : [posts];
  return all.filter((group) => group.length);
}
