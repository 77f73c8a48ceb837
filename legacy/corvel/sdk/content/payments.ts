/** What the user has paid, or began to pay, by links from other sites. */
import { makeid } from "../../../../src/entities/platform/lib/random.ts";
import type { Platform } from "../../platform.ts";
import { keepText, storedKeys, storedText } from "../../stored.ts";
import { readLink, type ExternalLink } from "./payments/readLink.ts";

interface PaymentRecord {
  updated?: Date;
  date?: string | number;
  txid?: string;
  account?: string;
  shipment?: unknown;
}

const PREFIX = "pays_";
const KEPT_UNPAID_MS = 3 * 24 * 3_600_000;

const untold = (error: unknown) => console.warn("[corvel] payment records:", error);

function read(key: string): PaymentRecord | undefined {
  try {
    const record = JSON.parse(storedText(key) ?? "null");
    return record && { ...record, ...(record.updated && { updated: new Date(record.updated) }) };
  } catch (error) {
    untold(error);
    return undefined;
  }
}

function* stored(): Generator<[hash: string, record: PaymentRecord]> {
  for (const key of storedKeys().filter((name) => name.startsWith(PREFIX))) {
    const record = read(key);
    if (record) yield [key.slice(PREFIX.length), record];
  }
}

const timeOf = ({ updated, date }: PaymentRecord) => (updated ?? new Date(date ?? 0)).getTime();

export class Payments {
  readonly #platform: Platform;
  /** Of the payments library, where the page has one. */
  make?: (details: { payment: ExternalLink }) => unknown;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  save = (record: PaymentRecord, hash: string): void => {
    record.updated = new Date();
    keepText(PREFIX + hash, JSON.stringify(record));
  };

  load = (hash: string): PaymentRecord => read(PREFIX + hash) ?? {};

  #own(): [hash: string, record: PaymentRecord][] {
    const { value } = this.#platform.app.user.address;
    const own = [...stored()].filter(([, { account }]) => value && account === value);
    return own.toSorted(([, a], [, b]) => timeOf(b) - timeOf(a));
  }

  /** The receipts, newest first. */
  get = () =>
    this.#own().flatMap(([hash, record]) => {
      if (!record.txid) return [];
      try {
        return [{ ...record, hash, info: readLink(hash), vid: makeid() }];
      } catch (error) {
        untold(error);
        return [];
      }
    });

  getLastShipment = (): unknown => this.#own().find(([, { shipment }]) => shipment)?.[1].shipment;

  remove = (hash: string): void => keepText(PREFIX + hash, null);

  /** Forgets what was begun days ago and never paid. */
  prepare = (done?: () => void): void => {
    const isOld = (record: PaymentRecord) =>
      !record.txid && (record.updated || record.date) && Date.now() - timeOf(record) > KEPT_UNPAID_MS;
    for (const [hash, record] of stored()) if (isOld(record)) this.remove(hash);
    done?.();
  };
}
