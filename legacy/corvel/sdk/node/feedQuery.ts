/** What is asked of a feed, and how a node is told. */
import type { Platform } from "../../platform";

export interface FeedQuery {
  height?: number | string;
  /** The post to go on from. */
  txid?: string;
  /** The post to start from. */
  begin?: string;
  /** With 0 or less, what is newer than the first post. */
  count?: number | string;
  /** "all" for every language. */
  lang?: string;
  tagsfilter?: string[];
  tagsexcluded?: string[];
  type?: string;
  depth?: number;
  author?: string;
  /** The reader's. */
  address?: string;
  keyword?: string;
  orderby?: string;
  ascdesc?: string;
  /** Whose related posts are wanted. */
  contentAddress?: string;
  /** Only posts with a video that can be played. */
  video?: boolean;
  skipvideo?: boolean;
  period?: number | string;
  offset?: number | string;
  page?: number;
  txids?: string[];
  /** From the last answer. */
  blocknumber?: number;
  tempSubscriptions?: unknown[];
}

const IN_READERS_LANGUAGE = ["gethierarchicalstrip", "gethistoricalstrip", "getboostfeed"];

const tagsOf = (tags: string[] = []): string[] => tags.map((tag) => encodeURIComponent(tag.toLowerCase()));
const listOf = (type?: string) => (type ? [type] : []);

/** Fills in what the query leaves open: who asks gets it back. */
export function complete(platform: Platform, method: string, query: FeedQuery): FeedQuery {
  const { user, localization } = platform.app;
  const isRead = IN_READERS_LANGUAGE.includes(method);
  return Object.assign(query, {
    count: query.count ?? 10,
    lang: query.lang ?? (isRead ? localization.key : ""),
    height: query.height ?? 0,
    tagsfilter: query.tagsfilter ?? [],
    tagsexcluded: query.tagsexcluded ?? [],
    begin: query.begin ?? "",
    depth: query.depth ?? 10,
    address: user.address.value ?? query.address,
  });
}

export function feedParameters(method: string, query: FeedQuery, txid: string): unknown[] {
  const { lang, type, author, address } = query;
  if (method === "getrecommendedcontentbyaddress")
    return [query.contentAddress, "", listOf(type), lang || "", query.count];
  const common = [
    Number(query.height) || 0,
    txid,
    query.count,
    lang === "all" ? "" : lang,
    tagsOf(query.tagsfilter),
    listOf(type),
    [],
    [],
    tagsOf(query.tagsexcluded),
  ];
  return [
    ...common,
    ...(author ? ["", author] : []),
    ...(method === "getsubscribesfeed" ? ["", address] : []),
    ...(method === "gettopfeed" ? ["", query.depth] : []),
    ...(method === "getprofilefeed" ? [query.keyword ?? "", query.orderby ?? "", query.ascdesc ?? "desc"] : []),
  ];
}
