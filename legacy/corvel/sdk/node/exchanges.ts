/**
 * Deals with an outside exchange: it hands out an address to which somebody pays in another currency, and pays in the
 * platform's coins for it. The deals are kept, since only they tell where coins were sent to.
 */
import { serverUrl, settings } from "#shared/config/settings";
import { callBackErrorFirst, callBack, type Done, type ErrorFirst } from "../../callbacks";
import type { Platform } from "../../platform";
import { readStored, writeStored } from "../../localStorage";

interface Deal {
  address: string;
  time?: number | string;
}

/** By currency, by the account's own address, by the address to pay to. */
type Deals = Record<string, Record<string, Record<string, Deal>>>;

interface DealStatus {
  Address: string;
}
interface ListedDeal {
  Currency: string;
  Address: string;
}

/** Of any currency: some chains give their accounts short names. A note for the receiver may stand behind it. */
const ADDRESS = /^[\w.:?=&/+~-]+$/;
/** What a server says that has none: whole words, since an account's name may hold them. */
const REFUSAL =
  /^(?:\d{1,3}|null|undefined|none|nan|true|false|(?:[a-z]+[_-])*(?:error|failed|invalid|denied|unavailable|unauthorized|forbidden|request|found|timeout)(?:[\W_].*)?)$/i;
const UNITS = 100_000_000;
const own = <T>(table: Record<string, T>, name: string): T | undefined =>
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

  /** With the deals that are stored already, whether or not they were loaded. */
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
    const accounts = own(this.storage, currency) ?? {};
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

  /** An address to pay to. Coins that go to anything else are lost, so the answer must look like one. */
  address = (currency: string, done?: Done<string>): void => callBack(this.#newAddress(currency), done);

  async #newAddress(currency: string): Promise<string> {
    const { user, localization } = this.#platform.app;
    const to = [currency, user.address.value ?? ""].map(encodeURIComponent).join("/");
    const answer = (await this.#fetch(`donations/${to}`)).trim();
    if (answer.includes("is not available at the moment")) throw localization.e("addrNotAvailable", currency);
    if (!ADDRESS.test(answer) || REFUSAL.test(answer)) throw localization.e("e13094");
    return answer;
  }

  status = (currency: string, address: string, done?: ErrorFirst<DealStatus>): void =>
    callBackErrorFirst(this.#status(currency, address), done);

  async #status(currency: string, address: string): Promise<DealStatus> {
    const query = new URLSearchParams({ currency, address });
    const found: unknown = await this.#fetch(`GetNUVDealStatus?${query}`).then(JSON.parse).catch(atServer);
    const [deal] = Array.isArray(found) ? found : [];
    if (!deal) throw "empty";
    return deal;
  }

  /** A form request to the site. */
  #run = (data: object): Promise<any> =>
    new Promise((success, fail) => this.#platform.app.ajax!.run({ data, success, fail: () => fail("server") }));

  reactivate = ({ currency, address }: { currency: string; address: string }, done?: ErrorFirst<DealStatus>): void => {
    const form = { Action: "REACTIVATENUVDEAL", Currency: currency.toUpperCase(), Address: address };
    callBackErrorFirst(
      this.#run(form).then(() => this.#status(currency, address)),
      done,
    );
  };

  statuses = (done?: ErrorFirst<DealStatus[]>, list?: ListedDeal[]): void =>
    callBackErrorFirst(this.#statuses(list), done);

  async #statuses(
    list = this.get().map(({ currency, info }) => ({ Currency: currency.toUpperCase(), Address: info.address })),
  ): Promise<DealStatus[]> {
    const { Deal } = await this.#run({ Action: "GETNUVDEALSTATUS", List: JSON.stringify(list) });
    if (!Deal) throw "empty";
    const deals: DealStatus[] = [Deal].flat();
    for (const deal of deals) this.info[deal.Address] = deal;
    return deals;
  }

  rates = (done?: Done<Record<string, number>>): void =>
    callBack(
      this.#run({ Action: "GETNUVRATES" }).then(({ Rate = [] }: { Rate?: { Currency: string; Rate: number }[] }) =>
        Object.fromEntries([Rate].flat().map(({ Currency, Rate: rate }) => [Currency.toLowerCase(), rate / UNITS])),
      ),
      done,
    );

  support = (ticket: Record<string, unknown>, done?: Done<string>): void => {
    const query = Object.entries(ticket).map((pair) => pair.map((part) => encodeURIComponent(String(part))).join("="));
    const headers = { "Content-Type": "application/json;charset=utf-8" };
    callBack(this.#fetch(`SupportTicket?${query.join("&")}`, { method: "POST", headers }), done);
  };
}

const atServer = () => Promise.reject("server");
