/** Ranks recommended posts. */
import type { hShare } from "../../../../display/index";
import type { Platform } from "../../../platform";

const MAX_POSTS = 12;
/** The watched part from which a video counts as seen or as started, in percent. */
const [SEEN_PERCENT, STARTED_PERCENT] = [94, 5];

export function pointOf({ sdk }: Platform, post: hShare): number {
  const comments = Array.isArray(post.comments) ? post.comments.length : post.comments;
  const closeness = sdk.activity.has("users", post.address).point;
  let point = (post.score || 0) + 10 * (comments || 0) + 50 * (post.reposted || 0) + 10 * closeness;
  if (post.itisvideo()) {
    const { percent } = sdk.videos.historyget(post.txid);
    if (percent > SEEN_PERCENT) point /= 100;
    else if (percent > STARTED_PERCENT) point *= 10;
  }
  return post.myVal ? point / 10 : point;
}

export function withoutBlockedAuthors({ app }: Platform, posts: hShare[]): hShare[] {
  const me = app.hsdk.userInfo.getmyoriginal();
  return posts.filter(({ address }) => !me?.relation(address, "blocking"));
}

/** Returns the best posts. Newer posts get more points. */
export function rankPosts(platform: Platform, posts: hShare[]): hShare[] {
  const times = posts.map(({ time }) => time.getTime());
  const oldest = Math.min(...times);
  const span = Math.max(...times) - oldest || 1;
  const rated = posts.map((post) =>
    Object.assign(post, { point: (pointOf(platform, post) * (0.5 + post.time.getTime() - oldest)) / span }),
  );
  return rated.toSorted((a, b) => b.point - a.point).slice(0, MAX_POSTS);
}
