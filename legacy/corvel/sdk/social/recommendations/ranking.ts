/** Which of the recommended posts the user gets first. */
import type { hShare } from "../../../../display/index";
import type { Platform } from "../../../platform";

const KEPT = 12;
/** Percent of a video: from here on it counts as seen, and as begun. */
const [SEEN, BEGUN] = [94, 5];

export function pointOf({ sdk }: Platform, post: hShare): number {
  const comments = Array.isArray(post.comments) ? post.comments.length : post.comments;
  const closeness = sdk.activity.has("users", post.address).point;
  let point = (post.score || 0) + 10 * (comments || 0) + 50 * (post.reposted || 0) + 10 * closeness;
  if (post.itisvideo()) {
    const { percent } = sdk.videos.historyget(post.txid);
    if (percent > SEEN) point /= 100;
    else if (percent > BEGUN) point *= 10;
  }
  return post.myVal ? point / 10 : point;
}

/** Without those of authors whom the user blocks. */
export function welcome({ app }: Platform, posts: hShare[]): hShare[] {
  const me = app.hsdk.userInfo.getmyoriginal();
  return posts.filter(({ address }) => !me?.relation(address, "blocking"));
}

/** The best ones. The newer a post is, the more its point counts. */
export function ranked(platform: Platform, posts: hShare[]): hShare[] {
  const times = posts.map(({ time }) => time.getTime());
  const oldest = Math.min(...times);
  const span = Math.max(...times) - oldest || 1;
  const rated = posts.map((post) =>
    Object.assign(post, { point: (pointOf(platform, post) * (0.5 + post.time.getTime() - oldest)) / span }),
  );
  return rated.toSorted((a, b) => b.point - a.point).slice(0, KEPT);
}
