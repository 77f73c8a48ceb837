/** Checks whether the signed-in user has paid for an author's posts, and until when. */
import type { ErrorFirst } from "../../callbacks";
import type { Platform } from "../../platform";
import { changeSettings } from "./user/settings";

interface PaidAmount {
  /** In Unix seconds. */
  time: number;
  /** In units. */
  amount: number;
}

interface Period {
  /** The length in months. */
  m: number;
  /** The price, as a multiple of the monthly one. */
  c: number;
  block: number;
  time: number;
  /** In coins. */
  value: number;
  balance: number;
  tx: PaidAmount[];
}

interface PaidCheck {
  /** "paid" means that the user still has to pay. */
  result: "paid_success" | "paid";
  balance: Record<string, number>;
  data: Record<string, Period>;
  /** 0 if nothing is paid, or if it is paid for more than a year. */
  until: Date | 0;
  value: number;
}

export type VisibilityEntry = PaidCheck | { error: unknown };

const PERIODS = { "1m": { m: 1, c: 1 }, "6m": { m: 6, c: 5.5 }, "1y": { m: 12, c: 10 } };
const BLOCKS_PER_MONTH = 43_200;
const SECONDS_PER_MONTH = 2_635_200;
const SECONDS_PER_DAY = 86_400;
const UNITS_PER_COIN = 100_000_000;
/** The error code for invalid input. */
const INVALID_INPUT = "11";

const sum = (payments: readonly PaidAmount[]) => payments.reduce((total, { amount }) => total + amount, 0);

/** The days until the payments within the period no longer cover the price. The period starts at `from`. */
function daysLeft(payments: readonly PaidAmount[], price: number, from: number): number {
  let paid = 0;
  for (const { time, amount } of payments.toSorted((a, b) => b.time - a.time)) {
    paid += amount;
    if (paid >= price) return Math.ceil((time - from) / SECONDS_PER_DAY);
  }
  return 0;
}

function check(payments: readonly PaidAmount[], price: number, height: number): PaidCheck {
  const now = Math.floor(Date.now() / 1000);
  const monthly = Math.round(price * UNITS_PER_COIN);
  const checked = Object.entries(PERIODS).map(([name, { m, c }]) => {
    const time = now - m * SECONDS_PER_MONTH;
    const tx = payments.filter((payment) => payment.time > time);
    const cost = Math.floor(monthly * c); // whole units, so that rounding doesn't make an exact payment too small
    const balance = sum(tx) - cost;
    const period: Period = {
      m,
      c,
      block: height - m * BLOCKS_PER_MONTH,
      time,
      value: cost / UNITS_PER_COIN,
      balance: balance / UNITS_PER_COIN,
      tx,
    };
    return { name, period, days: balance >= 0 ? daysLeft(tx, cost, time) : 0, isPaid: balance >= 0 };
  });
  const days = Math.max(...checked.map((period) => period.days));
  return {
    result: checked.some(({ isPaid }) => isPaid) ? "paid_success" : "paid",
    balance: Object.fromEntries(checked.map(({ name, period }) => [name, period.balance])),
    data: Object.fromEntries(checked.map(({ name, period }) => [name, period])),
    until: days && days < 365 ? new Date(Date.now() + days * SECONDS_PER_DAY * 1000) : 0,
    value: price,
  };
}

export class PaidSubscriptions {
  readonly #platform: Platform;
  /** The pending payments when an entry was made. */
  readonly #pendingAt = new WeakMap<VisibilityEntry, string>();
  readonly checking = new Map<string, Promise<VisibilityEntry>>();
  _clbks: {
    setcondition: Record<string, ((price: number) => void) | null | undefined>;
    updatepaiddata: Record<string, ((author: string, entry: VisibilityEntry) => void) | null | undefined>;
  } = { setcondition: {}, updatepaiddata: {} };

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  #me = (): string => this.#platform.app.user.address.value ?? "";
  #cache = () => (this.#platform.paidsubscriptionCache[this.#me()] ??= {});

  /** The times of the user's payments to the author that are not in a block yet. */
  #pendingPayments = (author: string): string => {
    const payments = this.#platform.app.hsdk.getfromtotransactions.tempAdd([], this.#me(), author);
    return payments.map(({ time }) => time).join();
  };

  /** A cached result is valid as long as the pending payments are the same. */
  checkvisibilityCache = (author: string): VisibilityEntry | undefined => {
    const entry = this.#cache()[author];
    return entry && this.#pendingAt.get(entry) === this.#pendingPayments(author) ? entry : undefined;
  };

  /** Never rejects. Results are cached, even errors. `lightupdate` repeats the check, `update` also reloads its data. */
  checkvisibilityStrong = (author: string, update = false, lightupdate = false): Promise<VisibilityEntry> => {
    const reader = this.#me(); // another account may sign in before the check ends
    const key = `${reader} ${author}`;
    let checking = this.checking.get(key);
    if (!checking) {
      checking = this.#check(reader, author, update, lightupdate).finally(() => this.checking.delete(key));
      this.checking.set(key, checking);
    }
    return checking;
  };

  async #check(reader: string, author: string, update: boolean, forceCheck: boolean): Promise<VisibilityEntry> {
    const cache = this.#cache();
    let entry = this.checkvisibilityCache(author);
    if (!entry || update || forceCheck) {
      const pending = this.#pendingPayments(author);
      const isOutdated = !entry && author in cache; // a pending payment may be in a block now
      entry = await this.#load(reader, author, update || isOutdated).catch((error: unknown) => ({ error }));
      this.#pendingAt.set(entry, pending);
      cache[author] = entry;
    }
    if (reader === this.#me())
      for (const listener of Object.values(this._clbks.updatepaiddata)) listener?.(author, entry);
    return entry;
  }

  async #load(reader: string, author: string, update: boolean): Promise<PaidCheck> {
    const { transactions } = this.#platform.sdk.node;
    const [price, payments] = await Promise.all([
      this.getcondition(author, update),
      transactions.getfromtotransactions(reader, author, update),
    ]);
    if (!price) throw "condition";
    if (!this.#platform.currentBlock) throw "currentBlock is empty";
    return check(payments, price, this.#platform.currentBlock);
  }

  /** The monthly price in coins, or 0 if the author's posts are free. */
  getcondition = async (author: string, update = false): Promise<number> => {
    const { accSet } = this.#platform.app.hsdk;
    await accSet.load(author, update);
    const price = Number(accSet.get(author)?.paidsubscription);
    return Number.isFinite(price) && price > 0 ? price : 0;
  };

  /** Sets the user's own price. */
  setcondition = (price?: number | string | null, done?: ErrorFirst<object>): void => {
    const paidsubscription = Number(price ?? 0);
    if (!(paidsubscription >= 0 && paidsubscription < Infinity)) {
      this.#platform.errorHandler(INVALID_INPUT);
      return done?.(INVALID_INPUT);
    }
    changeSettings(this.#platform, { paidsubscription }, (error, record) => {
      if (!error) for (const listener of Object.values(this._clbks.setcondition)) listener?.(paidsubscription);
      done?.(error, record);
    });
  };
}
