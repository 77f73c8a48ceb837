/** Node methods for feeds of many authors. Real nodes rank some of them by ratings; here all are sorted by time. */
import type { Chain } from "./chain.ts";
import { postRecord } from "./nodeRecords.ts";
import { listOf, textOf } from "./parameters.ts";
import type { Entry } from "./socialNetwork.ts";

interface FeedQuery {
  height: number;
  start: string;
  count: number;
  lang: string;
  tags: string[];
  types: string[];
  excluded: string[];
}

const tagsOf = ({ data }: Entry): string[] => [data.t ?? []].flat();

function isWanted(post: Entry, { height, lang, tags, types, excluded }: FeedQuery): boolean {
  const own = tagsOf(post).map((tag) => encodeURIComponent(tag.toLowerCase()));
  return (
    (!height || post.height <= height) &&
    (!lang || !post.data.l || post.data.l === lang) &&
    (!tags.length || tags.some((tag) => own.includes(tag))) &&
    (!types.length || types.includes(post.kind)) &&
    !excluded.some((tag) => own.includes(tag))
  );
}

const newestFirst = (chain: Chain) => [...chain.social.posts.values()].toSorted((a, b) => b.time - a.time);

/** A page of the feed after the post `start`. With a negative count, the posts before it, which are newer. */
function feedPage(chain: Chain, parameters: any[], isFollowed = (_author: string) => true) {
  const [height, start, count, lang, tags, types, , , excluded] = parameters;
  const query: FeedQuery = {
    height: Number(height),
    start,
    count: Number(count) || 10,
    lang,
    tags: listOf(tags, "tags"),
    types: listOf(types, "types"),
    excluded: listOf(excluded, "excluded tags"),
  };
  const posts = newestFirst(chain).filter((post) => isFollowed(post.address) && isWanted(post, query));
  const at = posts.findIndex(({ id }) => id === start);
  const page =
    query.count > 0 ? posts.slice(at + 1, at + 1 + query.count) : posts.slice(0, Math.max(at, 0)).slice(query.count);
  return { height: chain.height, contents: page.map((post) => postRecord(chain, post)) };
}

const all = (chain: Chain, parameters: any[]) => feedPage(chain, parameters);
const ranked = (chain: Chain, count: unknown) =>
  newestFirst(chain)
    .slice(0, Number(count) || 20)
    .map((post) => postRecord(chain, post));

export const feedMethods = {
  gethierarchicalstrip: all,
  gethistoricalstrip: all,
  gettopfeed: all,
  getsubscribesfeed(chain: Chain, parameters: any[]) {
    const followed = chain.social.followedBy(textOf(parameters[10], "address"));
    return feedPage(chain, parameters, (author) => followed.includes(author));
  },
  getrecommendedcontentbyaddress: (chain: Chain, [address, , types, , count]: any[]) => {
    const wanted = listOf(types, "types");
    const posts = chain.social.postsOf(textOf(address, "address"));
    const page = posts.filter(({ kind }) => !wanted.length || wanted.includes(kind)).slice(0, Number(count) || 10);
    return { height: chain.height, contents: page.map((post) => postRecord(chain, post)) };
  },
  getmostcommentedfeed: (chain: Chain, [, , count]: any[]) => ranked(chain, count),
  gethotposts: (chain: Chain, [count]: any[]) => ranked(chain, count),
  getboostfeed: (chain: Chain) => ({
    height: chain.height,
    boosts: newestFirst(chain).flatMap(({ id }) => {
      const boost = chain.social.boostOf(id);
      return boost ? { txid: id, boost, flags: [] } : [];
    }),
  }),
};
