/** Shows other videos below a video. */
import type { hShare } from "../../display/index";
import { isMobile } from "../../lib/device";
import { forCaller, type Elements } from "../../toolkit/selection";
import type { PageRequest } from "../host";
import type { Platform } from "../platform";

interface Options {
  basecount?: number;
  el?: Elements;
  startload?: unknown;
  /** Returns the delay before the next video opens, in milliseconds. */
  beforeopen?(txid: string): number | undefined;
  opensvi?(txid: string): void;
  next?(txid: string, post?: hShare): void;
}

const OPEN_DELAY_MS = 300;

/** Shuffles the posts that are shown below the post `txid`. Their order depends on this id, so it is the same each time. */
function shuffleFor<T>(posts: T[], txid: string): T[] {
  // Removes the first non-digit and then takes the last two characters: "ab12" becomes "b12" and
  // then "12". An id without any characters left uses "49". If the result isn't exactly two
  // digits, the posts keep their order.
  const digits = (txid.replace(/\D/, "") || "49").slice(-2);
  if (posts.length < 2 || !/^\d\d$/.test(digits)) return posts;
  // The index and the digits are joined as text. With four posts and "49", the numbers 49, 149,
  // 249 and 349 modulo 3 give the keys 1, 2, 0 and 1, so the order is 2, 0, 3, 1. Sorting is
  // stable, so equal keys keep their order. At least two posts are needed, or the divisor would be
  // 0.
  const keyOf = (i: number) => Number(`${i}${Number(digits)}`) % (posts.length - 1);
  return [...posts.entries()].toSorted(([a], [b]) => keyOf(a) - keyOf(b)).map(([, post]) => post);
}

export const createRecommender = ({ app, sdk }: Platform) =>
  function recommendations(el: Elements, share: hShare, options: Options = {}, done?: PageRequest["clbk"]): void {
    const count = options.basecount || 20;
    const { address, language: lang, tags, txid } = share;
    const { getbyid } = sdk.node.shares;
    const me = app.user.address.value;
    const wide = { type: "video", depth: 10_000, lang };

    function open(next: string): void {
      // `beforeopen` is called whichever way the video opens, but its delay applies only to the
      // application's own navigation at the end. A delay of 0 or undefined becomes 300 ms.
      const delay = options.beforeopen?.(next) || OPEN_DELAY_MS;
      if (options.opensvi) return options.opensvi(next);
      // The post is read from `app.hsdk` inside the callback, once `getbyid` has reported back.
      if (options.next) return getbyid([next], () => options.next!(next, app.hsdk.share.get(next)));
      const { api } = app.nav;
      setTimeout(() => {
        if (isMobile()) api.load({ open: true, href: `post?s=${next}`, history: true });
        else api.go({ open: true, href: `index?video=1&v=${next}`, history: true });
      }, delay);
    }

    app.nav.api.load({
      open: true,
      href: "recommendations",
      el: forCaller(el),
      clbk: done,
      essenseData: {
        container: options.el,
        caption: "othervideos",
        startload: options.startload,
        loader: "getrecomendedcontents",
        loaders: {
          getrecomendedcontents: { ...wide, contentAddress: address, count },
          gettopfeed: { ...wide, count: 1.5 * count, tagsfilter: tags },
        },
        sorting: (posts: hShare[]) => shuffleFor(posts, txid),
        // The list is cut after the current video and the user's own ones are removed, so these
        // don't use up places. For a guest there is no address to compare.
        filter: (posts: hShare[]) =>
          posts.filter((post) => post.txid !== txid && (!me || post.address !== me)).slice(0, count),
        // Posts by the same author count three times, and each shared tag adds that amount once
        // more. With 2 points, the same author and two shared tags, the result is 6 + 6 * 2 = 18.
        points: (post: hShare, points: number) => {
          const own = post.address === address ? 3 * points : points;
          return own + own * post.tags.filter((tag) => tags.includes(tag)).length;
        },
        open,
      },
    });
  };
