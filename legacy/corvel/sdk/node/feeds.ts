/** Feeds of posts. Each remembers what it has loaded, so that the next page goes on from there. */
import { asRecord } from "#entities/platform/nodeFields";
import { parseVideo } from "../../../lib/index";
import { randomizerarray } from "../../../lib/random";
import type { hShare } from "../../../display/index";
import type { Platform } from "../../platform";
import { complete, feedParameters, type FeedQuery } from "./feedQuery";
import { FeedSettings } from "./feedSettings";

export type FeedDone<T = hShare> = (posts: T[], error?: unknown, query?: FeedQuery) => void;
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

const VIDEOS = ["youtube", "vimeo", "bitchute", "peertube", "brighteon", "stream.brighteon"];
const BOOSTS = 60 * 24;
const FAST = { rpc: { cache: true, fastvideo: true } };

export class Feeds {
  protected readonly platform: Platform;
  /** Posts by the question that they answer, and single ones by their id. */
  storage: Record<string, any> = {};
  storagelights: Record<string, BoostEntry[]> = {};
  readonly parameters: FeedSettings;
  /** Where the next page begins: the last post that a node gave, also when it was not kept. */
  readonly #ends = new Map<string, { first: string; last: string }>();
  /** By the list that the answer belongs to, and by question. */
  readonly #asking = new WeakMap<hShare[], Map<string, Promise<{ posts: hShare[]; height?: number }>>>();

  constructor(platform: Platform) {
    this.platform = platform;
    this.parameters = new FeedSettings(platform);
  }

  forget = (): void => {
    this.storage = {};
    this.storagelights = {};
    this.#ends.clear();
    this.parameters.forget();
  };

  /** One call. Its posts come as the SDK has them. */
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
    const full = { ...complete(this.platform, method, query) };
    const { txid: from, height: _height, blocknumber: _block, tempSubscriptions: _temp, ...question } = full;
    const key = JSON.stringify([method, question]);
    if (cache === "cache" && this.storage[key]) return done?.(this.storage[key], null, query);
    if (cache === "clear" || !this.storage[key]) {
      this.storage[key] = [];
      this.#ends.delete(key);
    }
    const isForward = Number(full.count) > 0;
    const end = this.#ends.get(key);
    const txid = from || (isForward ? end?.last : end?.first) || full.begin || "";
    void this.#page(key, method, full, txid, rpc).then(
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

  /** Equal questions that are asked at once share the answer. */
  #page(key: string, method: string, query: FeedQuery, txid: string, rpc?: object) {
    const list = this.storage[key];
    const asking = this.#asking.get(list) ?? new Map<string, Promise<{ posts: hShare[]; height?: number }>>();
    this.#asking.set(list, asking);
    const parameters = feedParameters(method, query, txid);
    const name = JSON.stringify(parameters);
    let page = asking.get(name);
    if (!page) {
      page = this.#call(method, parameters, { ...rpc, ex: true })
        .then(async ({ contents, height }) => {
          const { author } = query;
          const isFirst = !!author && !txid;
          const { share } = this.platform.app.hsdk;
          const mined = new Set(contents.map((post) => post.txid));
          // the queue learns late that a block has a post
          const waiting = isFirst ? share.tempAdd([], ({ actor, txid: id }) => actor === author && !mined.has(id)) : [];
          const posts = [...waiting, ...contents];
          await new Promise<void>((ready) => this.loadvideoinfoifneed(posts, !query.skipvideo, ready));
          return { posts: this.#remember(key, list, posts, query), height };
        })
        .finally(() => asking.delete(name));
      asking.set(name, page);
    }
    return page;
  }

  /** Gives what of the page is new and wanted. A list that was begun anew meanwhile, or forgotten, is left alone. */
  #remember(key: string, list: hShare[], page: hShare[], query: FeedQuery): hShare[] {
    const isForward = Number(query.count) > 0;
    const mined = page.filter(({ txid, temp, relay }) => txid && !temp && !relay);
    const known = this.#ends.get(key);
    if (mined.length && this.storage[key] === list)
      this.#ends.set(key, {
        first: isForward ? (known?.first ?? mined[0].txid) : mined.at(-1)!.txid,
        last: isForward ? mined.at(-1)!.txid : (known?.last ?? mined[0].txid),
      });
    const seen = new Set(list.map(({ txid }) => txid));
    const fresh = page.filter(({ txid }) => !txid || !seen.has(txid));
    const kept = query.video ? fresh.filter(this.hasVideo) : fresh;
    if (isForward) list.push(...kept);
    else list.unshift(...kept.toReversed());
    return kept;
  }

  /** Whether the post's link leads to a video of which the page knows enough to play it. */
  hasVideo = ({ url }: hShare): boolean =>
    VIDEOS.includes(parseVideo(url).type ?? "") && Boolean(this.platform.sdk.videos.storage[url]?.data);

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
    this.hierarchical(query, done, cache, { method: "gettopfeed", ...FAST });
  getrecomendedcontents = (query?: FeedQuery, done?: FeedDone, cache?: Cache): void =>
    this.hierarchical(query, done, cache, { method: "getrecommendedcontentbyaddress", ...FAST });

  lightsid = (query: FeedQuery = {}, done?: FeedDone<BoostEntry>, cache?: Cache, options: MethodOptions = {}): void => {
    const { method = "getboostfeed", rpc } = options;
    const all = method === "getboostfeed" && { count: BOOSTS, tagsfilter: [], author: undefined };
    const full = { ...complete(this.platform, method, query), ...all, blocknumber: undefined };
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

  /** Some of the posts that people have paid for, the likelier the more. */
  getboostfeed = (query: FeedQuery = {}, done?: FeedDone, count = 3, cache?: Cache): void =>
    this.getboost(
      query,
      (boosts) => {
        const sound = boosts.filter(({ flags = [] }) => flags.reduce((sum, flag) => sum + flag, 0) < 10);
        const chosen = randomizerarray(sound, count || 3, "boost").map(({ txid }) => txid);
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
    const remember: FeedDone = (posts, error, asked) => {
      if (!error) this.storage.best = posts;
      done?.(posts, error, asked);
    };
    this.#ranked("best", options.method ?? "gethotposts", parameters, query, remember, cache);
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

  /** Loads the profiles of who wrote the posts and, unless told otherwise, the last comments on them. */
  users = (posts: hShare[], done?: () => void, isWithoutComments?: boolean): void => {
    const { comment, userInfo } = this.platform.app.hsdk;
    const commenters = isWithoutComments ? [] : posts.map(({ lastComment }) => comment.get(lastComment)?.address);
    const addresses = [...posts.map(({ address }) => address), ...commenters].filter(
      (address) => !!address,
    ) as string[];
    const failed = (error: unknown) => console.warn("[corvel] authors not loaded:", error);
    void userInfo.load(addresses, true).catch(failed).then(done);
  };
}
