/** Stores up to which post the user has read each feed, and tells whether a feed has new posts. */
import { syncStorage } from "#entities/platform/syncStorage";
import type { Done } from "../../callbacks";
import type { Platform } from "../../platform";
import { readStored, writeStored } from "../../localStorage";

/** Positions in a feed are only compared, so any ordered values will do. */
type Position = string | number;

interface ReadState {
  /** The newest and the oldest position that the user has seen. */
  first?: Position;
  last?: Position;
  /** The number of new posts since. */
  new?: number;
  time?: number;
  /** The chain's height at that time. */
  block?: number;
}

/** After this many blocks, a feed counts as new in any case. */
const NEW_AFTER_BLOCKS = 30;

const page = globalThis as { testhalvora?: unknown };

export class SharesObserver {
  readonly #platform: Platform;
  /** By address, then by feed. */
  storage: { viewed: Record<string, Record<string, ReadState>> } = { viewed: {} };

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  key = (): string => `observer_${page.testhalvora ? "test" : "production"}`;

  init = (done?: Done): void => {
    if (!this.#platform.app.user.address.value) return done?.(null);
    this.load(done);
    syncStorage.on("change", this.key(), () => this.load());
  };

  destroy = (): void => {
    this.storage = { viewed: {} };
    syncStorage.off("change", this.key());
  };
  forget = (): void => this.destroy();

  load = (done?: Done): void => {
    this.storage.viewed = readStored(this.key(), {});
    done?.(null);
  };

  save = (): void => {
    try {
      writeStored(this.key(), this.storage.viewed);
    } catch (error) {
      console.warn("[corvel] observer:", error);
    }
  };

  #feeds = (): Record<string, ReadState> => (this.storage.viewed[this.#platform.app.user.address.value ?? ""] ??= {});
  /** A feed's name may be any text, such as "constructor". */
  #seen = (feed: string): ReadState | undefined => {
    const feeds = this.#feeds();
    return Object.hasOwn(feeds, feed) ? feeds[feed] : undefined;
  };
  #height = (): number => this.#platform.currentBlock || this.#platform.app.api.getCurrentBlock();

  view = (feed: string, first: Position, last: Position): void => {
    if (feed === "saved") return;
    const seen = this.#seen(feed) ?? (this.#feeds()[feed] = {});
    if (!seen.first || seen.first <= first) Object.assign(seen, { first, new: 0 });
    if (!seen.last || seen.last > last) seen.last = last;
    Object.assign(seen, { time: Date.now(), block: this.#height() });
    this.save();
  };

  hasnew = (feed: string): boolean => {
    const seen = this.#seen(feed);
    if (!seen) return true;
    const height = this.#height();
    const { block = 0, new: count = 0 } = seen;
    return height > 0 && (height >= block + NEW_AFTER_BLOCKS || (height > block && count > 0));
  };
  hasnewkeys = (feeds: string[]): boolean => feeds.every(this.hasnew);

  newmaterials = (counts: Record<string, number>): void => {
    for (const [feed, count] of Object.entries(counts)) {
      const seen = this.#seen(feed);
      if (seen) seen.new = (seen.new ?? 0) + count;
    }
    this.save();
  };
}
