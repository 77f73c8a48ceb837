/** How far the signed-in user has watched which videos, on this device. */
import type { hShare } from "../../../../display/index.ts";
import type { Platform } from "../../../platform.ts";
import { storedKeys } from "../../../stored.ts";

/** What a player tells. */
export interface Watched {
  time?: number;
  percent?: number;
  /** The post, as pages export it. */
  data?: object;
  share?: hShare;
}
export interface WatchRecord {
  time: number;
  percent: number;
  date?: string;
  txid?: string;
  data?: Watched;
  /** The account that has watched. */
  owner?: string;
}

export const PREFIX = "videohistory_v1_";
/** The storage is shared with drafts and payments. */
const MOST = 300;

export class WatchHistory {
  readonly #platform: Platform;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  #owner = () => this.#platform.app.user.address.value ?? "";

  /** What another account has watched is removed, but not by a guest. */
  #read(key: string): WatchRecord | undefined {
    try {
      const record = JSON.parse(localStorage.getItem(key) ?? "null") as WatchRecord | null;
      if (!record || (record.owner ?? this.#owner()) === this.#owner()) return record ?? undefined;
      if (this.#owner()) localStorage.removeItem(key); // he may be back soon
    } catch {
      // damaged or forbidden
    }
    return undefined;
  }

  /** Newest first. */
  #all(): [key: string, record: WatchRecord][] {
    return storedKeys()
      .filter((key) => key.includes(PREFIX))
      .flatMap((key): [string, WatchRecord][] => {
        const record = this.#read(key);
        return record ? [[key, record]] : [];
      })
      .toSorted(([, a], [, b]) => (b.date ?? "").localeCompare(a.date ?? ""));
  }

  get = (txid: string): WatchRecord => {
    const { time = 0, percent, ...others } = this.#read(PREFIX + txid) ?? {};
    return { ...others, time, percent: Number(percent) || 0 };
  };

  set = (txid: string, watched: Watched = {}): void => {
    const { time = 0, percent = 0 } = watched;
    const date = new Date().toISOString();
    const record = { ...this.get(txid), time, percent, date, txid, data: watched, owner: this.#owner() };
    try {
      const isNew = localStorage.getItem(PREFIX + txid) === null;
      localStorage.setItem(PREFIX + txid, JSON.stringify(record));
      if (isNew) for (const [key] of this.#all().slice(MOST)) localStorage.removeItem(key);
    } catch (error) {
      console.warn("[corvel] watch history not kept:", error);
    }
  };

  all = (): WatchRecord[] => this.#all().map(([, record]) => this.#withPost(record));

  #withPost(record: WatchRecord): WatchRecord {
    if (!record.data?.data) return record;
    try {
      const [share] = this.#platform.app.hsdk.share.cleanData([record.data.data]);
      return { ...record, data: { ...record.data, share } };
    } catch {
      return record;
    }
  }
}
