/** Data of the videos that posts link to, the user's watch history, and uploaded videos without a post. */
import type { hShare } from "../../../display/index";
import { parseVideo } from "../../../lib/index";
import { elementsOf, type Elements } from "../../../toolkit/selection";
import type { Platform } from "../../platform";
import { writeText, readText } from "../../localStorage";
import { HISTORY_PREFIX, WatchHistory } from "./videos/history";
import { addServerRecords, serverRecords, createVideoServices } from "./videos/services";
import type { ServerRecord, Service, VideoEntry } from "./videos/services";

/** A rendered page of the older client. */
interface Page {
  el: Elements;
}
type OnPage = (page: Page) => void;

interface WithPosts {
  update?: boolean;
  proxyupdate?: boolean;
  count?: number;
  depth?: number;
}

const VOLUME = "hv_videovolume_2";
const UNPOSTED = "unpostedVideos";
const newTable = () => Object.create(null) as Record<string, VideoEntry>;

export class Videos {
  readonly #platform: Platform;
  readonly #history: WatchHistory;
  /** By link, and also by the video's id. */
  storage = newTable();
  readonly types: Record<string, Service>;
  readonly historykey = HISTORY_PREFIX;
  volume = 1;

  constructor(platform: Platform) {
    this.#platform = platform;
    this.#history = new WatchHistory(platform);
    this.types = createVideoServices(platform);
  }

  forget = (): void => void (this.storage = newTable());

  init = (done?: () => void): void => {
    this.load();
    done?.();
  };

  /** Videos that can't be loaded are left out. */
  info = async (links: string[], update = false, updatesProxy = false): Promise<void> => {
    const needsLoading = (link: string) => update || !this.storage[link] || this.storage[link].waitTranscoding;
    const entries = [...new Set(links)]
      .filter(needsLoading)
      .map((link): VideoEntry => ({ link, meta: parseVideo(link) }));
    const types = new Set(entries.flatMap(({ meta }) => meta.type ?? []));
    const loading = [...types].map(async (type) => {
      const group = entries.filter(({ meta }) => meta.type === type);
      try {
        this.#store((await this.types[type]?.(group, updatesProxy)) ?? []);
      } catch (error) {
        console.warn("[corvel] videos not loaded:", type, error);
      }
    });
    await Promise.all(loading);
  };

  #store(entries: VideoEntry[]): void {
    for (const entry of entries) {
      this.storage[entry.link] = entry;
      if (entry.meta.id) this.storage[entry.meta.id] = entry;
    }
  }

  infoshares = (posts: hShare[]): Promise<void> => this.info(posts.flatMap(({ url }) => url || []));

  catchPeertubeLinks = addServerRecords;

  getVideoResponse = (records: Record<string, ServerRecord>): void =>
    this.#store(
      addServerRecords(
        records,
        Object.keys(records).map((link) => ({ link, meta: parseVideo(link) })),
      ),
    );

  clearstorage = (link?: string): void => {
    if (!link) return;
    delete this.storage[link];
    const { type, id } = parseVideo(link);
    if (type === "peertube" && id) delete serverRecords()[id];
  };

  /** Different links may lead to the same video. */
  #normalize = (link: string): string => this.#platform.parseUrl(link).url || link;

  infoWithShares = async (links: string[], { update, proxyupdate, count, depth = 10_000 }: WithPosts = {}) => {
    const urls = new Set(links.map(this.#normalize));
    await this.info([...urls], update, proxyupdate);
    const query = { type: "video", video: true, count: count ?? Math.max(urls.size, 200), depth };
    const posts = await new Promise<hShare[]>((done, fail) =>
      this.#platform.sdk.node.shares.hierarchical(
        query,
        (found, error) => (error ? fail(error as Error) : done(found)),
        "clear",
      ),
    );
    const loaded = [...urls].filter((link) => this.storage[link]);
    return {
      shares: posts.filter(({ url }) => urls.has(this.#normalize(url))),
      videocache: Object.fromEntries(loaded.map((link) => [link, this.storage[link]])),
    };
  };

  /** Gives the player's placeholder the aspect ratio of the video, so that the layout doesn't shift. */
  paddingplaceholder = (
    link: string | null | undefined,
    openPage: (done?: OnPage) => void,
    done?: OnPage,
    placeholderOf?: (page: Page) => Elements,
  ): void => {
    if (!link) return openPage(done);
    const setAspectRatio = (page: Page): void => {
      const { aspectRatio } = this.storage[link]?.data ?? {};
      const [element] = elementsOf(placeholderOf ? placeholderOf(page) : page.el);
      const placeholder = placeholderOf ? element : element?.querySelector<HTMLElement>(".jsPlayerLoading-matte");
      if (aspectRatio && placeholder) {
        const padding = `${100 / (2 * aspectRatio)}%`;
        placeholder.style.paddingTop = padding;
        placeholder.style.paddingBottom = padding;
      }
      done?.(page);
    };
    void this.info([link]).then(() => openPage(setAspectRatio));
  };

  historyget = (txid: string) => this.#history.get(txid);
  historyset = (...[txid, watched]: Parameters<WatchHistory["set"]>): void => this.#history.set(txid, watched);
  historygetall = () => this.#history.all();

  /** Videos that are uploaded but not posted yet, by account. */
  readonly unposted = {
    remove: (link: string): void => {
      const lists = this.#unposted();
      const { address } = this.#platform.app.user;
      if (!address.value || !Array.isArray(lists[address.value])) return;
      lists[address.value] = lists[address.value].filter((other) => other !== link);
      writeText(UNPOSTED, JSON.stringify(lists));
    },
  };

  #unposted(): Record<string, string[]> {
    try {
      return JSON.parse(readText(UNPOSTED) ?? "null") ?? {};
    } catch (payload) {
      this.#platform.app.Logger?.error({ err: "DAMAGED_LOCAL_STORAGE", code: 801, payload });
      return {};
    }
  }

  load = (): void => {
    const isMuted = this.#platform.app.mobileview && !("cordova" in globalThis);
    this.volume = Number(readText(VOLUME) ?? (isMuted ? 0 : 1));
  };

  /** A volume of 0 is stored as 1, so videos have sound again after a reload. */
  save = (): void => writeText(VOLUME, String(this.volume || 1));
}
