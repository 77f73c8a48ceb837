/** What the user has paid, or began to pay, by links from other sites. */
import { makeid } from "#entities/platform/lib/random";
import type { Platform } from "../../platform";
import { writeText, storedKeys, readText } from "../../localStorage";
import { readLink, type ExternalLink } from "./payments/readLink";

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
    const record = JSON.parse(readText(key) ?? "null");
    return record && { ...record, ...(record.updated && { updated: new Date(record.updated) }) };
  } catch (error) {
    untold(error);
    return undefined;
  }
}

/** Guests have no address. */
const keyOf = (hash: string, account: string) => PREFIX + (account && `${account}_`) + hash;

/** All accounts once shared the key without an address. Guests still do, until an account opens what they have begun. */
function readShared(hash: string, account: string): PaymentRecord | undefined {
  const record = read(PREFIX + hash);
  return !record?.account || record.account === account ? record : undefined;
}

function* stored(): Generator<[name: string, record: PaymentRecord]> {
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

  #me = (): string => this.#platform.app.user.address.value ?? "";

  save = (record: PaymentRecord, hash: string): void => {
    record.updated = new Date();
    this.#keep(record, hash);
  };

  #keep(record: PaymentRecord, hash: string): void {
    const account = record.account || this.#me();
    this.#removeShared(hash, account);
    writeText(keyOf(hash, account), JSON.stringify(account ? { ...record, account } : record));
  }

  /** Whoever else has paid by the same link has a record of their own. */
  load = (hash: string): PaymentRecord => {
    const own = read(keyOf(hash, this.#me()));
    const shared = own ? undefined : readShared(hash, this.#me());
    if (shared) this.#keep(shared, hash);
    return own ?? shared ?? {};
  };

  #own(): [hash: string, record: PaymentRecord][] {
    const me = this.#me();
    const own = [...stored()].filter(([, { account }]) => me && account === me);
    const named = own.map(([name, record]): [string, PaymentRecord] => [
      name.startsWith(`${me}_`) ? name.slice(me.length + 1) : name,
      record,
    ]);
    return named.toSorted(([, a], [, b]) => timeOf(b) - timeOf(a));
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

  remove = (hash: string): void => {
    writeText(keyOf(hash, this.#me()), null);
    this.#removeShared(hash, this.#me());
  };

  #removeShared(hash: string, account: string): void {
    if (account && readShared(hash, account)) writeText(PREFIX + hash, null);
  }

  /** Forgets what was begun days ago and never paid. */
  prepare = (done?: () => void): void => {
    const isOld = (record: PaymentRecord) =>
      !record.txid && (record.updated || record.date) && Date.now() - timeOf(record) > KEPT_UNPAID_MS;
    for (const [name, record] of stored()) if (isOld(record)) writeText(PREFIX + name, null);
    done?.();
  };
}
