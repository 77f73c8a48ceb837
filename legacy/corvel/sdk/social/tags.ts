/** Popular tags by language. */
import { clearTagString } from "../../../lib/index";
import { callBack, type Done } from "../../callbacks";
import type { Platform } from "../../platform";
import { commonTags } from "./commonTags";

export interface CloudTag {
  tag: string;
  /** How many posts have it. */
  count: number;
  /** The language of the tag cloud that contains it. */
  loc?: string;
}

const CLOUD_SIZE = 100;
const FAST_SEARCH_SIZE = 350;
const MAX_SUGGESTIONS = 7;
/** Tags are counted over this many blocks. The first block changes only every 1000 blocks, so that answers can be cached. */
const COUNTED_BLOCKS = 23_700;
const BLOCK_STEP = 1000;

const listOf = (answer: unknown): CloudTag[] =>
  Array.isArray(answer) ? answer.filter((entry) => typeof entry?.tag === "string") : [];
const textOf = (value?: number | string | null): string => (value ? String(value) : "");
const largest = (counts: number[]): number => Math.max(0, ...counts);

export class Tags {
  readonly #platform: Platform;
  readonly storage: { cloud?: Record<string, CloudTag[]> | null; all: Record<string, string[]> } = {
    all: { default: commonTags },
  };
  readonly additional = [{ tag: "nuvot_commerce", new: true, class: "bright", info: "nuvot_commerce_info" }];
  /** Excluded by `filterEx`: too general to show what a user likes. */
  readonly ex = ["news", "images", "videos", "politics", "funny", "art", "photo"];

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  #language = () => this.#platform.app.localization.key;

  get = (
    address: string | null | undefined,
    count: number | string | null | undefined,
    block: number | string | null | undefined,
    language?: string | null,
    done?: Done<CloudTag[]>,
  ): void => callBack(this.#load([address || "", textOf(count), textOf(block), language || this.#language()]), done);

  /** The cache ignores the height. */
  #load([address, count, block, language]: string[], update?: boolean): Promise<CloudTag[]> {
    const { api, hsdk } = this.#platform.app;
    const load = async () => listOf(await api.rpcwt("gettags", [address, count, block, language]));
    return hsdk.tag.request(load, [address, count, "", language], { update });
  }

  async #loadPopular(count: number, language: string, update?: boolean): Promise<CloudTag[]> {
    const height = await this.#platform.sdk.node.get.height();
    const block = height - (height % BLOCK_STEP) - COUNTED_BLOCKS;
    return listOf(await this.#load(["", String(count), String(block), language], update));
  }

  cloud = (done?: (cloud: CloudTag[] | undefined, error?: unknown) => void, update?: boolean): void => {
    const language = this.#language();
    const clouds = (this.storage.cloud ??= {});
    if (clouds[language] && !update) return done?.(clouds[language]);
    callBack(this.#loadPopular(CLOUD_SIZE, language, update), (cloud, error) => {
      const current = (this.storage.cloud ??= {});
      if (cloud) current[language] = cloud;
      else console.warn("[corvel] tags not loaded:", error);
      done?.(current[language], error);
      this.#platform.sdk.recommendations.scheduler();
    });
  };
  cloudUpdate = (done?: Parameters<Tags["cloud"]>[0]): void => this.cloud(done, true);

  getfastsearch = (done?: () => void): void => {
    const language = this.#language();
    callBack(this.#loadPopular(FAST_SEARCH_SIZE, language), (cloud) => {
      const tags = (cloud ?? []).map(({ tag }) => tag);
      const promoted = this.additional.map(({ tag }) => tag).filter((tag) => !tags.includes(tag));
      this.storage.all[language] = [...promoted, ...tags];
      done?.();
    });
  };

  search = (text: string, done: (tags: string[]) => void): void => {
    const typed = clearTagString(text);
    const matching = Object.values(this.storage.all)
      .flat()
      .filter((tag) => tag.includes(typed));
    done([...new Set(matching)].slice(-MAX_SUGGESTIONS));
  };

  #clouds = () => Object.entries(this.storage.cloud ?? {});

  /** A tag that no cloud contains is treated as rarer than all others. */
  gettag = (tag: string): CloudTag => {
    let rarest = 2;
    for (const [loc, cloud] of this.#clouds())
      for (const entry of cloud) {
        if (entry.tag === tag) return Object.assign(entry, { loc });
        rarest = Math.min(rarest, entry.count);
      }
    return { tag, count: rarest / 2, loc: this.#language() };
  };

  /** The tags of all languages, by their text. */
  getcloudall = (): Record<string, CloudTag> => {
    const all: Record<string, CloudTag> = Object.create(null);
    for (const [, cloud] of this.#clouds()) for (const entry of cloud) all[entry.tag] = entry;
    return all;
  };

  #counts = (language = this.#language()) => (this.storage.cloud?.[language] ?? []).map(({ count }) => Number(count));
  total = (language?: string): number => this.#counts(language).reduce((sum, count) => sum + count, 0);
  max = (language?: string): number => largest(this.#counts(language));
  totals = (): Record<string, number> => this.#byLanguage(this.total);
  maxs = (): Record<string, number> => this.#byLanguage(this.max);

  /** The value of each language, and the highest one as `max`. */
  #byLanguage(measure: (language: string) => number): Record<string, number> {
    const measured = this.#clouds().map(([language]) => [language, measure(language)] as const);
    return { ...Object.fromEntries(measured), max: largest(measured.map(([, value]) => value)) };
  }

  /** Removes tags that belong to categories. */
  filterCats = <T extends { tag: string }>(list: T[]): T[] => {
    const categoryTags = this.#platform.sdk.categories.getalltagsmap();
    return list.filter(({ tag }) => !categoryTags[tag]);
  };
  filterEx = <T extends { tag: string }>(list: T[]): T[] => list.filter(({ tag }) => !this.ex.includes(tag));
  findadditional = (tag: string) => this.additional.find((promoted) => promoted.tag === tag);
}
