/** The query for a feed, and its conversion to the parameters of a node's methods. */
import type { Platform } from "../../platform";

export interface FeedQuery {
  height?: number | string;
  /** The last post of the previous page. */
  txid?: string;
  /** The first post. */
  begin?: string;
  /** With 0 or less, posts that are newer than the first one are loaded. */
  count?: number | string;
  /** "all" for any language. */
  lang?: string;
  tagsfilter?: string[];
  tagsexcluded?: string[];
  type?: string;
  depth?: number;
  author?: string;
  /** The reader's address. */
  address?: string;
  keyword?: string;
  orderby?: string;
  ascdesc?: string;
  /** The author whose related posts are wanted. */
  contentAddress?: string;
  /** Only posts with a playable video. */
  video?: boolean;
  skipvideo?: boolean;
  period?: number | string;
  offset?: number | string;
  page?: number;
  txids?: string[];
  /** Set from the last answer. */
  blocknumber?: number;
  tempSubscriptions?: unknown[];
}

const LANGUAGE_DEPENDENT = ["gethierarchicalstrip", "gethistoricalstrip", "getboostfeed"];

const tagsOf = (tags: string[] = []): string[] => tags.map((tag) => encodeURIComponent(tag.toLowerCase()));
const listOf = (type?: string) => (type ? [type] : []);

/** Sets default values in the caller's own query object. */
export function setDefaults(platform: Platform, method: string, query: FeedQuery): FeedQuery {
  const { user, localization } = platform.app;
  const isLanguageDependent = LANGUAGE_DEPENDENT.includes(method);
  return Object.assign(query, {
    count: query.count ?? 10,
    lang: query.lang ?? (isLanguageDependent ? localization.key : ""),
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
