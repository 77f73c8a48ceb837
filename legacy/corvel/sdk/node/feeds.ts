/** Loads feeds of posts page by page. Each page continues after the last post of the previous one. */
import { asRecord } from "#entities/platform/nodeFields";
import { parseVideo } from "../../../lib/index";
import { randomizerarray } from "../../../lib/random";
import type { hShare } from "../../../display/index";
import type { Platform } from "../../platform";
import { setDefaults, feedParameters, type FeedQuery } from "./feedQuery";
import { FeedSettings } from "./feedSettings";

export type FeedDone<T = hShare> = (posts: T[], error?: unknown, query?: FeedQuery) => void;
/** "cache" returns the loaded list without a request, "clear" starts at the first page. Otherwise the next page is loaded. */
type Cache = "cache" | "clear" | string | null;
interface MethodOptions {
  method?: string;
  rpc?: object;
}
interface FeedAnswer {
  contents?: { txid: string }[];
  boosts?: BoostEntry[];
  height?: number;
}
interface BoostEntry {
  txid: string;
  boost?: number;
  flags?: number[];
}

const VIDEO_TYPES = ["youtube", "vimeo", "bitchute", "peertube", "brighteon", "stream.brighteon"];
const MAX_BOOSTS = 60 * 24;
const CACHED_BY_PROXY = { rpc: { cache: true, fastvideo: true } };

export class Feeds {
  protected readonly platform: Platform;
  /** Lists of posts by their query, and single posts by id. */
  storage: Record<string, any> = {};
  /** Lists of promoted posts by their query. */
  storagelights: Record<string, BoostEntry[]> = {};
  readonly parameters: FeedSettings;
  /** The first and last post that a node returned for a query, even if the post was filtered out. */
  readonly #bounds = new Map<string, { first: string; last: string }>();
  /** Running requests, by the list that they belong to and by their parameters. */
  readonly #requests = new WeakMap<hShare[], Map<string, Promise<{ posts: hShare[]; height?: number }>>>();

  constructor(platform: Platform) {
    this.platform = platform;
    this.parameters = new FeedSettings(platform);
  }

  forget = (): void => {
    this.storage = {};
    this.storagelights = {};
    this.#bounds.clear();
    this.parameters.forget();
  };

  /** Sends one request. The posts are returned as objects of the client SDK. */
  get = (
    parameters: unknown[],
    done: (answer: FeedAnswer & { contents: hShare[] }, error?: unknown) => void,
    method = "gethierarchicalstrip",
    options?: object,
  ): void =>
    void this.#call(method, parameters, options).then(done, (error: unknown) => {
      console.warn("[corvel]", method, error);
      done([] as unknown as { contents: hShare[] }, error);
    });

  /** Uses the proxy's second endpoint for node calls. */
  getex = (...[parameters, done, method, options]: Parameters<Feeds["get"]>): void =>
    this.get(parameters, done, method, { ...options, ex: true });

  async #call(method: string, parameters: unknown[], options?: object): Promise<FeedAnswer & { contents: hShare[] }> {
    const { share } = this.platform.app.hsdk;
    const ask = async (): Promise<FeedAnswer> => {
      const answer = await this.platform.app.api.rpc(method, parameters, { rpc: options });
      return Array.isArray(answer) ? { contents: answer } : asRecord(answer);
    };
    const answer = await share.request(ask, { method, parameters });
    const contents = share.gets((answer.contents ?? []).map(({ txid }) => txid)).filter((post) => !!post);
    return { ...answer, contents };
  }

  hierarchical = (query: FeedQuery = {}, done?: FeedDone, cache?: Cache, options: MethodOptions = {}): void => {
    const { method = "gethierarchicalstrip", rpc } = options;
    const full = { ...setDefaults(this.platform, method, query) };
    const { txid: from, height: _height, blocknumber: _block, tempSubscriptions: _temp, ...listQuery } = full;
    const key = JSON.stringify([method, listQuery]);
    if (cache === "cache" && this.storage[key]) return done?.(this.storage[key], null, query);
    if (cache === "clear" || !this.storage[key]) {
      this.storage[key] = [];
      this.#bounds.delete(key);
    }
    const isForward = Number(full.count) > 0;
    const bounds = this.#bounds.get(key);
    const txid = from || (isForward ? bounds?.last : bounds?.first) || full.begin || "";
    void this.#loadPage(key, method, full, txid, rpc).then(
      ({ posts, height }) => {
        query.blocknumber = height;
        done?.(posts, null, query);
      },
      (error: unknown) => {
        console.warn("[corvel]", method, error);
        done?.([], error, query);
      },
    );
  };

  /** Requests with the same parameters that run at the same time share the answer. */
  #loadPage(key: string, method: string, query: FeedQuery, txid: string, rpc?: object) {
    const list = this.storage[key];
    const requests = this.#requests.get(list) ?? new Map<string, Promise<{ posts: hShare[]; height?: number }>>();
    this.#requests.set(list, requests);
    const parameters = feedParameters(method, query, txid);
    const name = JSON.stringify(parameters);
    let page = requests.get(name);
    if (!page) {
      page = this.#call(method, parameters, { ...rpc, ex: true })
        .then(async ({ contents, height }) => {
          const { author } = query;
          const { share } = this.platform.app.hsdk;
          const mined = new Set(contents.map((post) => post.txid));
          const isFirstPageOfAuthor = author && !txid;
          // a block may already contain a post that the queue still lists as pending
          const pending = isFirstPageOfAuthor
            ? share.tempAdd([], ({ actor, txid: id }) => actor === author && !mined.has(id))
            : [];
          const posts = [...pending, ...contents];
          await new Promise<void>((ready) => this.loadvideoinfoifneed(posts, !query.skipvideo, ready));
          return { posts: this.#addToList(key, list, posts, query), height };
        })
        .finally(() => requests.delete(name));
      requests.set(name, page);
    }
    return page;
  }

  /** Adds the page to its list, and returns the posts that are new and match the query. The list may have been reset since. */
  #addToList(key: string, list: hShare[], page: hShare[], query: FeedQuery): hShare[] {
    const isForward = Number(query.count) > 0;
    const mined = page.filter(({ txid, temp, relay }) => txid && !temp && !relay);
    const bounds = this.#bounds.get(key);
    if (mined.length && this.storage[key] === list)
      this.#bounds.set(key, {
        first: isForward ? (bounds?.first ?? mined[0].txid) : mined.at(-1)!.txid,
        last: isForward ? mined.at(-1)!.txid : (bounds?.last ?? mined[0].txid),
      });
    const seen = new Set(list.map(({ txid }) => txid));
    const newPosts = page.filter(({ txid }) => !txid || !seen.has(txid));
    const matching = query.video ? newPosts.filter(this.hasVideo) : newPosts;
    if (isForward) list.push(...matching);
    else list.unshift(...matching.toReversed());
    return matching;
  }

  /** Whether the post links to a video whose data is loaded, so that it can be played. */
  hasVideo = ({ url }: hShare): boolean =>
    VIDEO_TYPES.includes(parseVideo(url).type ?? "") && Boolean(this.platform.sdk.videos.storage[url]?.data);

  loadvideoinfoifneed = (posts: hShare[], isNeeded: boolean, done: () => void): void => {
    if (!isNeeded) return done();
    void this.platform.sdk.videos.infoshares(posts).then(done);
  };

  historical = (query?: FeedQuery, done?: FeedDone, cache?: Cache): void =>
    this.hierarchical(query, done, cache, { method: "gethistoricalstrip" });
  getprofilefeed = (query?: FeedQuery, done?: FeedDone, cache?: Cache): void =>
    this.hierarchical(query, done, cache, { method: "getprofilefeed" });
  getsubscribesfeed = (query: FeedQuery = {}, done?: FeedDone, cache?: Cache): void => {
    const me = this.platform.app.user.address.value;
    query.tempSubscriptions = this.platform.app.hsdk.subscribe.tempAdd([], ({ actor }) => actor === me);
    this.hierarchical(query, done, cache, { method: "getsubscribesfeed" });
  };
  gettopfeed = (query?: FeedQuery, done?: FeedDone, cache?: Cache): void =>
    this.hierarchical(query, done, cache, { method: "gettopfeed", ...CACHED_BY_PROXY });
  getrecomendedcontents = (query?: FeedQuery, done?: FeedDone, cache?: Cache): void =>
    this.hierarchical(query, done, cache, { method: "getrecommendedcontentbyaddress", ...CACHED_BY_PROXY });

  /** Loads the ids of the promoted posts, and what was paid for each. */
  lightsid = (query: FeedQuery = {}, done?: FeedDone<BoostEntry>, cache?: Cache, options: MethodOptions = {}): void => {
    const { method = "getboostfeed", rpc } = options;
    const all = method === "getboostfeed" && { count: MAX_BOOSTS, tagsfilter: [], author: undefined };
    const full = { ...setDefaults(this.platform, method, query), ...all, blocknumber: undefined };
    const key = JSON.stringify([method, full]);
    if (cache === "cache" && this.storagelights[key]) return done?.(this.storagelights[key], null, query);
    const parameters = feedParameters("", full, query.txid ?? "");
    this.getex(
      parameters,
      ({ boosts = [], height }, error) => {
        this.storagelights[key] = boosts;
        query.blocknumber = height;
        done?.(boosts, error ?? null, query);
      },
      method,
      rpc,
    );
  };
  getboost = (query?: FeedQuery, done?: FeedDone<BoostEntry>, cache?: Cache): void =>
    this.lightsid(query, done, cache, { method: "getboostfeed" });

  /** A random choice of the promoted posts. A higher payment makes a post more likely. */
  getboostfeed = (query: FeedQuery = {}, done?: FeedDone, count = 3, cache?: Cache): void =>
    this.getboost(
      query,
      (boosts) => {
        const acceptable = boosts.filter(({ flags = [] }) => flags.reduce((sum, flag) => sum + flag, 0) < 10);
        const chosen = randomizerarray(acceptable, count || 3, "boost").map(({ txid }) => txid);
        this.getbyid([...new Set(chosen)], (posts) =>
          this.users(posts ?? [], () => done?.((posts ?? []).filter(this.isAuthorWelcome), null, query)),
        );
      },
      cache,
    );

  isAuthorWelcome = ({ address }: hShare): boolean => !this.platform.sdk.user.reputationBlocked(address);

  #period = ({ period }: FeedQuery) => period || this.parameters.stor.period || "60";

  recommended = (query: FeedQuery = {}, done?: FeedDone, cache?: Cache, options: MethodOptions = {}): void => {
    const { count = "20", type, offset } = query;
    const depth = offset ? this.platform.currentBlock - Number(offset) : 0;
    const { key: lang } = this.platform.app.localization;
    const parameters = [depth, "", count, lang, [], type ? [type] : [], [], [], [], "", this.#period(query)];
    this.#ranked("recommended", options.method ?? "getmostcommentedfeed", parameters, query, done, cache);
  };

  best = (query: FeedQuery = {}, done?: FeedDone, cache?: Cache, options: MethodOptions = {}): void => {
    const { count = "20", type, offset = "0" } = query;
    const parameters = [String(count), this.#period(query), offset, this.platform.app.localization.key];
    if (type) parameters.push(type);
    const storeAndCallBack: FeedDone = (posts, error, asked) => {
      if (!error) this.storage.best = posts;
      done?.(posts, error, asked);
    };
    this.#ranked("best", options.method ?? "gethotposts", parameters, query, storeAndCallBack, cache);
  };

  #ranked(name: string, method: string, parameters: unknown[], query: FeedQuery, done?: FeedDone, cache?: Cache): void {
    query.count ??= "20";
    query.address = this.platform.app.user.address.value ?? query.address;
    if (cache === "cache" && this.storage[name]) return done?.(this.storage[name], null, query);
    const isVideo = query.type === "video";
    this.getex(
      parameters,
      ({ contents = [] }, error) => {
        if (error) return done?.([], error, query);
        this.loadvideoinfoifneed(contents, isVideo, () =>
          done?.(isVideo ? contents.filter(this.hasVideo) : contents, null, query),
        );
      },
      method,
    );
  }

  getbyid = (
    ids: string[],
    done?: (posts: hShare[] | null, error?: unknown, about?: { count?: number }) => void,
    reload?: boolean,
  ): void => {
    const { share } = this.platform.app.hsdk;
    void share.load(ids, reload).then(
      () =>
        done?.(
          share.gets(ids).filter((post) => !!post),
          null,
          { count: ids.length },
        ),
      (error: unknown) => {
        console.warn("[corvel] posts not loaded:", error);
        done?.(null, error, {});
      },
    );
  };

  /** Loads the profiles of the posts' authors and, by default, those of the last commenters. */
  users = (posts: hShare[], done?: () => void, isWithoutComments?: boolean): void => {
    const { comment, userInfo } = this.platform.app.hsdk;
    const commenters = isWithoutComments ? [] : posts.map(({ lastComment }) => comment.get(lastComment)?.address);
    const addresses = [...posts.map(({ address }) => address), ...commenters].filter(
      (address) => !!address,
    ) as string[];
    const logError = (error: unknown) => console.warn("[corvel] authors not loaded:", error);
    void userInfo.load(addresses, true).catch(logError).then(done);
  };
}
