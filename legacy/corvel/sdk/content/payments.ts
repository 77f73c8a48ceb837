/** Records of payments that links from other sites have started. */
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
const MAX_UNPAID_AGE_MS = 3 * 24 * 3_600_000;

const logError = (error: unknown) => console.warn("[corvel] payment records:", error);

function read(key: string): PaymentRecord | undefined {
  try {
    const record = JSON.parse(readText(key) ?? "null");
    return record && { ...record, ...(record.updated && { updated: new Date(record.updated) }) };
  } catch (error) {
    logError(error);
    return undefined;
  }
}

/** `account` is empty for guests. */
const keyOf = (hash: string, account: string) => PREFIX + (account && `${account}_`) + hash;

/** Earlier versions stored records without the address in the key. Guests still do, until an account opens the record. */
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
  /** Set if the page has a payment library. */
  make?: (details: { payment: ExternalLink }) => unknown;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  #me = (): string => this.#platform.app.user.address.value ?? "";

  save = (record: PaymentRecord, hash: string): void => {
    record.updated = new Date();
    this.#store(record, hash);
  };

  #store(record: PaymentRecord, hash: string): void {
    const account = record.account || this.#me();
    this.#removeShared(hash, account);
    writeText(keyOf(hash, account), JSON.stringify(account ? { ...record, account } : record));
  }

  /** Each account has its own record for the same link. */
  load = (hash: string): PaymentRecord => {
    const own = read(keyOf(hash, this.#me()));
    const shared = own ? undefined : readShared(hash, this.#me());
    if (shared) this.#store(shared, hash);
    return own ?? shared ?? {};
  };

  #own(): [hash: string, record: PaymentRecord][] {
    const me = this.#me();
    const own = [...stored()].filter(([, { account }]) => me && account === me);
    const records = own.map(([name, record]): [string, PaymentRecord] => [
      name.startsWith(`${me}_`) ? name.slice(me.length + 1) : name,
      record,
    ]);
    return records.toSorted(([, a], [, b]) => timeOf(b) - timeOf(a));
  }

  /** Records of completed payments, newest first. */
  get = () =>
    this.#own().flatMap(([hash, record]) => {
      if (!record.txid) return [];
      try {
        return [{ ...record, hash, info: readLink(hash), vid: makeid() }];
      } catch (error) {
        logError(error);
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

  /** Removes records of payments that were started days ago and never made. */
  prepare = (done?: () => void): void => {
    const isOld = (record: PaymentRecord) =>
      !record.txid && (record.updated || record.date) && Date.now() - timeOf(record) > MAX_UNPAID_AGE_MS;
    for (const [name, record] of stored()) if (isOld(record)) writeText(PREFIX + name, null);
    done?.();
  };
}
