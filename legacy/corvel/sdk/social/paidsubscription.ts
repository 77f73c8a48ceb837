/** Whether the signed-in user has paid what an author asks of readers, and until when that lasts. */
import type { ErrorFirst } from "../../callbacks";
import type { Platform } from "../../platform";
import { changeSettings } from "./user/settings";

interface PaidAmount {
  /** Unix seconds. */
  time: number;
  /** Units. */
  amount: number;
}

interface Period {
  /** Months, and their price in months. */
  m: number;
  c: number;
  block: number;
  time: number;
  /** Coins. */
  value: number;
  balance: number;
  tx: PaidAmount[];
}

interface PaidCheck {
  result: "paid_success" | "paid";
  balance: Record<string, number>;
  data: Record<string, Period>;
  /** 0 when nothing is paid, or for longer than a year. */
  until: Date | 0;
  value: number;
}

export type VisibilityEntry = PaidCheck | { error: unknown };

const PERIODS = { "1m": { m: 1, c: 1 }, "6m": { m: 6, c: 5.5 }, "1y": { m: 12, c: 10 } };
const MONTH_BLOCKS = 43_200;
const MONTH_SECONDS = 2_635_200;
const DAY = 86_400;
const UNITS = 100_000_000;
/** Whose text asks to check what was typed. */
const WRONG_DATA = "11";

const sum = (payments: readonly PaidAmount[]) => payments.reduce((total, { amount }) => total + amount, 0);

/** For how many more days the newest payments that make up the price stay in the period. */
function daysLeft(payments: readonly PaidAmount[], price: number, from: number): number {
  let paid = 0;
  for (const { time, amount } of payments.toSorted((a, b) => b.time - a.time)) {
    paid += amount;
    if (paid >= price) return Math.ceil((time - from) / DAY);
  }
  return 0;
}

function check(payments: readonly PaidAmount[], price: number, height: number): PaidCheck {
  const now = Math.floor(Date.now() / 1000);
  const monthly = Math.round(price * UNITS);
  const checked = Object.entries(PERIODS).map(([name, { m, c }]) => {
    const time = now - m * MONTH_SECONDS;
    const tx = payments.filter((payment) => payment.time > time);
    const cost = Math.floor(monthly * c); // in whole units: who pays exactly the price has paid
    const balance = sum(tx) - cost;
    const period: Period = {
      m,
      c,
      block: height - m * MONTH_BLOCKS,
      time,
      value: cost / UNITS,
      balance: balance / UNITS,
      tx,
    };
    return { name, period, days: balance >= 0 ? daysLeft(tx, cost, time) : 0, isPaid: balance >= 0 };
  });
  const days = Math.max(...checked.map((period) => period.days));
  return {
    result: checked.some(({ isPaid }) => isPaid) ? "paid_success" : "paid",
    balance: Object.fromEntries(checked.map(({ name, period }) => [name, period.balance])),
    data: Object.fromEntries(checked.map(({ name, period }) => [name, period])),
    until: days && days < 365 ? new Date(Date.now() + days * DAY * 1000) : 0,
    value: price,
  };
}

export class PaidSubscriptions {
  readonly #platform: Platform;
  /** What was on its way to the author when an entry was made. */
  readonly #counted = new WeakMap<VisibilityEntry, string>();
  readonly checking = new Map<string, Promise<VisibilityEntry>>();
  _clbks: {
    setcondition: Record<string, ((price: number) => void) | null | undefined>;
    updatepaiddata: Record<string, ((author: string, entry: VisibilityEntry) => void) | null | undefined>;
  } = { setcondition: {}, updatepaiddata: {} };

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  #me = (): string => this.#platform.app.user.address.value ?? "";
  #known = () => (this.#platform.paidsubscriptionCache[this.#me()] ??= {});

  /** The payments to the author that no block is known to hold: they may still fail. */
  #waiting = (author: string): string => {
    const payments = this.#platform.app.hsdk.getfromtotransactions.tempAdd([], this.#me(), author);
    return payments.map(({ time }) => time).join();
  };

  /** What was found holds for as long as the same payments are on their way. */
  checkvisibilityCache = (author: string): VisibilityEntry | undefined => {
    const entry = this.#known()[author];
    return entry && this.#counted.get(entry) === this.#waiting(author) ? entry : undefined;
  };

  /** Never fails: a failure is an entry too, and stays until somebody asks anew. */
  checkvisibilityStrong = (author: string, update = false, lightupdate = false): Promise<VisibilityEntry> => {
    const reader = this.#me(); // may change before the end
    const key = `${reader} ${author}`;
    let checking = this.checking.get(key);
    if (!checking) {
      checking = this.#check(reader, author, update, lightupdate).finally(() => this.checking.delete(key));
      this.checking.set(key, checking);
    }
    return checking;
  };

  async #check(reader: string, author: string, update: boolean, again: boolean): Promise<VisibilityEntry> {
    const known = this.#known();
    let entry = this.checkvisibilityCache(author);
    if (!entry || update || again) {
      const waiting = this.#waiting(author);
      const isOutdated = !entry && author in known; // a block may have brought what was waited for
      entry = await this.#ask(reader, author, update || isOutdated).catch((error: unknown) => ({ error }));
      this.#counted.set(entry, waiting);
      known[author] = entry;
    }
    if (reader === this.#me())
      for (const listener of Object.values(this._clbks.updatepaiddata)) listener?.(author, entry);
    return entry;
  }

  async #ask(reader: string, author: string, update: boolean): Promise<PaidCheck> {
    const { transactions } = this.#platform.sdk.node;
    const [price, payments] = await Promise.all([
      this.getcondition(author, update),
      transactions.getfromtotransactions(reader, author, update),
    ]);
    if (!price) throw "condition";
    if (!this.#platform.currentBlock) throw "currentBlock is empty";
    return check(payments, price, this.#platform.currentBlock);
  }

  /** Coins a month; 0 where the author asks for nothing. */
  getcondition = async (author: string, update = false): Promise<number> => {
    const { accSet } = this.#platform.app.hsdk;
    await accSet.load(author, update);
    const price = Number(accSet.get(author)?.paidsubscription);
    return Number.isFinite(price) && price > 0 ? price : 0;
  };

  /** The user's own price. */
  setcondition = (price?: number | string | null, done?: ErrorFirst<object>): void => {
    const paidsubscription = Number(price ?? 0);
    if (!(paidsubscription >= 0 && paidsubscription < Infinity)) {
      this.#platform.errorHandler(WRONG_DATA);
      return done?.(WRONG_DATA);
    }
    changeSettings(this.#platform, { paidsubscription }, (error, record) => {
      if (!error) for (const listener of Object.values(this._clbks.setcondition)) listener?.(paidsubscription);
      done?.(error, record);
    });
  };
}
