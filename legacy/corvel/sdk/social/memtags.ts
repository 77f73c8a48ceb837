/** Tags of posts that the user has rated. Tags with many and recent good ratings are chosen more often for recommendations. */
import { randomizerarray } from "../../../lib/random";
import { slowMade } from "../../../lib/index";
import { AccountRecord } from "../../accountRecord";
import type { Platform } from "../../platform";

interface RememberedTag {
  /** The sum of the ratings' weights. */
  c: number;
  /** The time of the last good rating, in seconds. */
  date?: number;
}

const SAVE_DELAY_MS = 3000;
/** Limits for the storage, since other users choose the tags of their posts. */
const MAX_TAGS = 1000;
const MAX_TAG_LENGTH = 100;

const page = globalThis as { testhalvora?: boolean };

export class TagMemory {
  readonly #platform: Platform;
  readonly #stored: AccountRecord<{ tags: Record<string, RememberedTag> }>;
  /** Ids that were counted since the page was loaded. */
  added: Record<string, true> = Object.create(null);
  #saving?: ReturnType<typeof setTimeout>;

  constructor(platform: Platform) {
    this.#platform = platform;
    this.#stored = new AccountRecord(
      platform,
      () => (page.testhalvora ? "memtags_tn" : "memtags"),
      () => ({ tags: {} }),
    );
  }

  lskey = (): string => this.#stored.key();

  get storage(): { tags: Record<string, RememberedTag> } {
    return this.#stored.value;
  }

  load = (done?: () => void): void => {
    if (this.#saving) this.save();
    this.#stored.forget();
    done?.();
  };
  save = (): void => {
    clearTimeout(this.#saving);
    this.#saving = undefined;
    this.#stored.save();
  };
  forget = (): void => {
    if (this.#saving) this.save();
    this.#stored.forget();
    this.added = Object.create(null);
  };

  saveandrunfast = (): void => {
    this.save();
    this.#platform.sdk.recommendations.scheduler();
  };
  saveandrun = (): void => void (this.#saving = slowMade(this.saveandrunfast, this.#saving, SAVE_DELAY_MS));

  /** Each id is counted only once. */
  add = (tags: string[], id?: string | null, value?: number): void => {
    if (id && this.added[id]) return;
    const amount = value || 1;
    const remembered = this.storage.tags;
    for (const tag of tags.filter((name) => !(name in {}) && name.length <= MAX_TAG_LENGTH)) {
      const entry = (remembered[tag] ??= { c: 0 });
      entry.c += amount;
      if (amount > 0) entry.date = this.#platform.currentTime();
    }
    const latest = Object.keys(remembered).toSorted((a, b) => (remembered[b].date ?? 0) - (remembered[a].date ?? 0));
    for (const tag of latest.slice(MAX_TAGS)) delete remembered[tag];
    if (id) this.added[id] = true;
    this.saveandrun();
  };

  /** Rare tags and recently liked ones get a higher probability. */
  gettags = (): { tag: string; probability: number }[] => {
    const { tags } = this.#platform.sdk;
    const maxCounts = tags.maxs();
    if (!maxCounts.max) return [];
    const liked = Object.entries(this.storage.tags).filter(([, { c }]) => c >= 0);
    const dates = Object.values(this.storage.tags).flatMap(({ date }) => date ?? []);
    const first = Math.min(...dates);
    const span = Math.max(...dates) - first || 1;
    const sum = liked.reduce((total, [, { c }]) => total + c, 0) || 1;
    return liked.map(([tag, { c, date = first }]) => {
      const { count, loc = "" } = tags.gettag(tag);
      const maxCount = maxCounts[loc] || maxCounts.max;
      return { tag, probability: c / sum + Math.sqrt((maxCount - count) / maxCount) * (0.5 + (date - first) / span) };
    });
  };

  getprobtags = (count = 3): string[] => {
    const { filterCats, filterEx } = this.#platform.sdk.tags;
    return randomizerarray(filterEx(filterCats(this.gettags())), count, "probability").map(({ tag }) => tag);
  };
}
