/** An author's posts and articles. */
import { clearStringXss } from "../../../lib/index";
import { callBack, type Done } from "../../callbacks";
import type { Platform } from "../../platform";

interface ContentItem {
  caption: string;
  time: Date;
  txid: string;
  /** "a" for an article. */
  settings: { v?: string };
  scoreCnt: number;
  scoreSum: number;
  score: number;
}

const CACHE_MS = 100 * 60_000;

function readItem(entry: any): ContentItem[] {
  if (!entry?.content) return [];
  try {
    const [scoreCnt, scoreSum] = [Number(entry.scoreCnt) || 0, Number(entry.scoreSum) || 0];
    return [
      {
        caption: clearStringXss(decodeURIComponent(entry.content)),
        time: new Date(entry.time * 1000),
        txid: entry.txid,
        settings: JSON.parse(entry.settings) ?? {},
        scoreCnt,
        scoreSum,
        score: scoreCnt && scoreSum / scoreCnt,
      },
    ];
  } catch {
    return []; // damaged entries are left out
  }
}

export class Contents {
  readonly #platform: Platform;
  readonly groups = [
    { key: "art", caption: "Articles" },
    { key: "post", caption: "Posts" },
  ] as const;
  storage = new Map<string, { data: ContentItem[]; time: Date }>();
  readonly #loading = new Map<string, Promise<ContentItem[]>>();

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  forget = (): void => void (this.storage = new Map());

  get = (author: string, done?: Done<ContentItem[]>): void => {
    const cached = this.storage.get(author);
    if (cached && Date.now() - cached.time.getTime() < CACHE_MS) return done?.(cached.data);
    let loading = this.#loading.get(author);
    if (!loading) {
      loading = this.#load(author).finally(() => this.#loading.delete(author));
      this.#loading.set(author, loading);
    }
    callBack(loading, (items, error) => (error ? done?.([], error) : done?.(items)));
  };

  async #load(author: string): Promise<ContentItem[]> {
    const { storage } = this;
    const answer: unknown = await this.#platform.app.api.rpc("getcontents", [author]);
    const data = Array.isArray(answer) ? answer.flatMap(readItem) : [];
    storage.set(author, { data, time: new Date() });
    return data;
  }

  gets = (items: readonly ContentItem[], sort = "popularity") =>
    this.groups
      .map((g) => {
        const own = items.filter(({ settings }) => (settings.v === "a") === (g.key === "art"));
        return { g, items: sort === "popularity" ? own.toSorted((a, b) => b.scoreSum - a.scoreSum) : own };
      })
      .filter((group) => group.items.length);

  getsorteditems = (items: readonly ContentItem[], sort?: string): ContentItem[] =>
    this.gets(items, sort).flatMap((group) => group.items);
}
