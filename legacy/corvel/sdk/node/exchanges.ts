/**
 * Deals with an external exchange service. It provides an address for payments in another currency, and pays out the platform's
 * coins in return. The deals are stored, since they are the only record of the addresses.
 */
import { serverUrl, settings } from "#shared/config/settings";
import { callBackErrorFirst, callBack, type Done, type ErrorFirst } from "../../callbacks";
import type { Platform } from "../../platform";
import { readStored, writeStored } from "../../localStorage";

interface Deal {
  address: string;
  time?: number | string;
}

/** Currency → the account's own address → the address to pay to. */
type Deals = Record<string, Record<string, Record<string, Deal>>>;

interface DealStatus {
  Address: string;
}
interface ListedDeal {
  Currency: string;
  Address: string;
}

/** Matches addresses of any currency, including the short account names of some chains and a memo after the address. */
const ADDRESS = /^[\w.:?=&/+~-]+$/;
/** Matches error messages of the service. Only whole words count, since an account's name may contain them. */
const REFUSAL =
  /^(?:\d{1,3}|null|undefined|none|nan|true|false|(?:[a-z]+[_-])*(?:error|failed|invalid|denied|unavailable|unauthorized|forbidden|request|found|timeout)(?:[\W_].*)?)$/i;
const UNITS_PER_COIN = 100_000_000;
const entryOf = <T>(table: Record<string, T>, name: string): T | undefined =>
  Object.hasOwn(table, name) ? table[name] : undefined;

export class Exchanges {
  readonly #platform: Platform;
  readonly api = `${serverUrl(settings.exchangeService)}/Shifter`;
  storage: Deals = {};
  info: Record<string, DealStatus> = {};

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  forget = (): void => {
    this.storage = {};
    this.info = {};
  };

  #key = () => `${this.#platform.sdk.address.hvra()?.address ?? ""}exchanges2`;

  load = (done?: () => void): void => {
    this.storage = readStored<Deals>(this.#key(), {});
    done?.();
  };

  /** Merges the deals that are stored already, even if they were never loaded. */
  save = (done?: () => void): void => {
    try {
      writeStored(this.#key(), this.storage);
    } catch (error) {
      console.warn("[corvel] deals not stored:", error);
    }
    done?.();
  };

  get = () =>
    Object.entries(this.storage)
      .flatMap(([currency, accounts]) =>
        Object.entries(accounts).flatMap(([nuvaddress, deals]) =>
          Object.values(deals).flatMap((info) => (info ? [{ nuvaddress, currency, info }] : [])),
        ),
      )
      .sort((a, b) => (Number(a.info.time) || 0) - (Number(b.info.time) || 0));

  find = (address: string) => this.get().find(({ info }) => info.address === address);

  remove = (currency: string, address: string): void => {
    if (!Object.keys(this.storage).length) this.load();
    const accounts = entryOf(this.storage, currency) ?? {};
    for (const [account, deals] of Object.entries(accounts)) {
      delete deals[address];
      if (!Object.keys(deals).length) delete accounts[account];
    }
    if (!Object.keys(accounts).length) delete this.storage[currency];
    this.save();
  };

  async #fetch(path: string, options?: RequestInit): Promise<string> {
    const response = await fetch(`${this.api}/NuvShifter/${path}`, options);
    if (!response.ok) throw new Error(`the exchange answers ${response.status}`);
    return response.text();
  }

  /** Gets an address to pay to. Coins sent to anything else would be lost, so the answer is checked. */
  address = (currency: string, done?: Done<string>): void => callBack(this.#newAddress(currency), done);

  async #newAddress(currency: string): Promise<string> {
    const { user, localization } = this.#platform.app;
    const path = [currency, user.address.value ?? ""].map(encodeURIComponent).join("/");
    const answer = (await this.#fetch(`donations/${path}`)).trim();
    if (answer.includes("is not available at the moment")) throw localization.e("addrNotAvailable", currency);
    if (!ADDRESS.test(answer) || REFUSAL.test(answer)) throw localization.e("e13094");
    return answer;
  }

  status = (currency: string, address: string, done?: ErrorFirst<DealStatus>): void =>
    callBackErrorFirst(this.#status(currency, address), done);

  async #status(currency: string, address: string): Promise<DealStatus> {
    const query = new URLSearchParams({ currency, address });
    const found: unknown = await this.#fetch(`GetNUVDealStatus?${query}`).then(JSON.parse).catch(rejectAsServerError);
    const [deal] = Array.isArray(found) ? found : [];
    if (!deal) throw "empty";
    return deal;
  }

  /** Sends a form to the platform's site. */
  #sendForm = (data: object): Promise<any> =>
    new Promise((success, fail) => this.#platform.app.ajax!.run({ data, success, fail: () => fail("server") }));

  reactivate = ({ currency, address }: { currency: string; address: string }, done?: ErrorFirst<DealStatus>): void => {
    const form = { Action: "REACTIVATENUVDEAL", Currency: currency.toUpperCase(), Address: address };
    callBackErrorFirst(
      this.#sendForm(form).then(() => this.#status(currency, address)),
      done,
    );
  };

  statuses = (done?: ErrorFirst<DealStatus[]>, list?: ListedDeal[]): void =>
    callBackErrorFirst(this.#statuses(list), done);

  async #statuses(
    list = this.get().map(({ currency, info }) => ({ Currency: currency.toUpperCase(), Address: info.address })),
  ): Promise<DealStatus[]> {
    const { Deal } = await this.#sendForm({ Action: "GETNUVDEALSTATUS", List: JSON.stringify(list) });
    if (!Deal) throw "empty";
    const deals: DealStatus[] = [Deal].flat();
    for (const deal of deals) this.info[deal.Address] = deal;
    return deals;
  }

  rates = (done?: Done<Record<string, number>>): void =>
    callBack(
      this.#sendForm({ Action: "GETNUVRATES" }).then(({ Rate = [] }: { Rate?: { Currency: string; Rate: number }[] }) =>
        Object.fromEntries(
          [Rate].flat().map(({ Currency, Rate: rate }) => [Currency.toLowerCase(), rate / UNITS_PER_COIN]),
        ),
      ),
      done,
    );

  support = (ticket: Record<string, unknown>, done?: Done<string>): void => {
    const query = Object.entries(ticket).map((pair) => pair.map((part) => encodeURIComponent(String(part))).join("="));
    const headers = { "Content-Type": "application/json;charset=utf-8" };
    callBack(this.#fetch(`SupportTicket?${query.join("&")}`, { method: "POST", headers }), done);
  };
}

const rejectAsServerError = () => Promise.reject("server");
