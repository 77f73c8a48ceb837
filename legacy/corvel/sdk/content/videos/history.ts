/** The signed-in user's watch history on this device. */
import type { hShare } from "../../../../display/index";
import { takeWithinQuota } from "#shared/lib/storage/storageQuota";
import type { Platform } from "../../../platform";
import { storedKeys, readText } from "../../../localStorage";

/** The state that a player reports. */
export interface Watched {
  time?: number;
  percent?: number;
  /** The post as exported by pages. */
  data?: object;
  share?: hShare;
}
export interface WatchRecord {
  time: number;
  percent: number;
  date?: string;
  txid?: string;
  data?: Watched;
  /** The account that watched the video. */
  owner?: string;
}

export const HISTORY_PREFIX = "videohistory_v1_";
/** Local storage is also needed for drafts and payments. */
const MAX_RECORDS = 300;

export class WatchHistory {
  readonly #platform: Platform;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  #owner = () => this.#platform.app.user.address.value ?? "";

  #keyOf = (txid: string): string => HISTORY_PREFIX + txid + (this.#owner() && `_${this.#owner()}`);

  /** Undefined if the record belongs to another account. */
  #read(key: string): WatchRecord | undefined {
    try {
      const record = JSON.parse(readText(key) ?? "null") as WatchRecord | null;
      return record && (record.owner ?? this.#owner()) === this.#owner() ? record : undefined;
    } catch {
      return undefined; // damaged
    }
  }

  /** Newest first. */
  #all(): [key: string, record: WatchRecord][] {
    return storedKeys()
      .filter((key) => key.includes(HISTORY_PREFIX))
      .flatMap((key): [string, WatchRecord][] => {
        const record = this.#read(key);
        return record ? [[key, record]] : [];
      })
      .toSorted(([, a], [, b]) => (b.date ?? "").localeCompare(a.date ?? ""));
  }

  /** Earlier versions used the same key for all accounts. */
  get = (txid: string): WatchRecord => {
    const { time = 0, percent, ...others } = this.#read(this.#keyOf(txid)) ?? this.#read(HISTORY_PREFIX + txid) ?? {};
    return { ...others, time, percent: Number(percent) || 0 };
  };

  set = (txid: string, watched: Watched = {}): void => {
    const { time = 0, percent = 0 } = watched;
    const date = new Date().toISOString();
    const record = { ...this.get(txid), time, percent, date, txid, data: watched, owner: this.#owner() };
    const key = this.#keyOf(txid);
    try {
      const isNew = readText(key) === null;
      localStorage.setItem(key, JSON.stringify(record));
      if (key !== HISTORY_PREFIX + txid && this.#read(HISTORY_PREFIX + txid))
        localStorage.removeItem(HISTORY_PREFIX + txid);
      if (isNew) this.#forgetOldest();
    } catch (error) {
      console.warn("[corvel] watch history not stored:", error);
    }
  };

  /** Records are large, since each contains the video's post. */
  #forgetOldest(): void {
    const keys = this.#all().map(([key]) => key);
    const kept = new Set(takeWithinQuota(keys.slice(0, MAX_RECORDS), (key) => readText(key)!.length));
    for (const key of keys) if (!kept.has(key)) localStorage.removeItem(key);
  }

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
