/** Other people: their profiles, names and covers. */
import type { hUserInfo } from "../../../display/index";
import { superXSS } from "../../../lib/index";
import { callBack, type Done, type ErrorFirst } from "../../callbacks";
import type { Platform } from "../../platform";
import { changeSettings } from "./user/settings";
import { mayHaveFreeCoins, requestFreeCoins, type ProxyOptions } from "./users/freeCoins";
import { findAddress, findOwner, replacePattern } from "./users/names";

type People = Record<string, hUserInfo>;

export class Users {
  readonly #platform: Platform;
  storage = {};
  loading = {};
  /** Of people whom the user has dealt with, by their names in small letters. Those may be anything. */
  readonly nameaddressstorage: Record<string, string> = Object.create(null);

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  /** The profiles that there are, by address. The SDK keeps them. */
  get = async (
    addresses: string | string[],
    done?: Done<People>,
    isLight?: boolean,
    isReload?: boolean,
  ): Promise<void> => {
    const { userInfo } = this.#platform.app.hsdk;
    const people: People = Object.create(null);
    try {
      await userInfo.load(addresses, isLight, isReload);
      for (const address of [addresses].flat()) {
        const profile = userInfo.get(address);
        if (profile) people[address] = profile;
      }
    } catch (error) {
      console.warn("[corvel] profiles not loaded:", error);
      return done?.(null, error);
    }
    done?.(people);
  };

  getone = (address: string, done?: Done<hUserInfo>, isLight?: boolean, isReload?: boolean): Promise<void> =>
    this.get([address], (people, error) => done?.(people?.[address] ?? null, error), isLight, isReload);

  /** Of an address the address itself. */
  addressByName = (name: string | null | undefined, done: Done<string | null>): void =>
    callBack(findAddress(this.#platform, name), done);

  /** Gives who has it, nothing while it's free, and false where no node tells. */
  nameExist = (name: string, done: (owner?: string | false) => void, isReload?: boolean): void =>
    void findOwner(this.#platform, name, isReload)
      .catch(() => false as const)
      .then(done);

  replacePattern = replacePattern;

  getCover = async (address: string): Promise<string> => {
    const { accSet } = this.#platform.app.hsdk;
    await accSet.load(address);
    return superXSS(accSet.get(address)?.cover ?? "");
  };

  /** Whether the account may earn with its posts. */
  checkMonetizationOpportunity = (address?: string | null): boolean => {
    const { app, real } = this.#platform;
    const profile = app.hsdk.userInfo.get(address);
    if (!address || !profile || !app.monetization || !app.boost || app.nuvotdisable) return false;
    return Boolean(real[address] || profile.dev);
  };

  /** Whether it does: unless its owner has said no. */
  checkMonetization = async (address?: string | null): Promise<boolean> => {
    if (!address || !this.checkMonetizationOpportunity(address)) return false;
    const { accSet } = this.#platform.app.hsdk;
    await accSet.load(address);
    return [true, ""].includes(accSet.get(address)?.monetization ?? false);
  };

  setCover = (url?: string, done?: ErrorFirst<object>): void =>
    changeSettings(this.#platform, { cover: url || "" }, done);
  setMonetization = (isOn?: boolean, done?: ErrorFirst<object>): void =>
    changeSettings(this.#platform, { monetization: Boolean(isOn) }, done);

  // ---- a newcomer's coins ----

  checkFreeMoney = (address: string, done?: Done<boolean>): void =>
    callBack(mayHaveFreeCoins(this.#platform, address), done);
  requestFreeMoney = (done: Done<true | null>, options?: ProxyOptions): void =>
    callBack(requestFreeCoins(this.#platform, options), done);
  /** Callers expect it. */
  requestUnspents = (): void => {};

  // ---- whom the user may like ----

  /** Like whom the user has liked most of late. */
  getRecommendedAccounts = (done: Done<object[]>): void => {
    const { app, sdk } = this.#platform;
    const seed = sdk.activity.getbestaddress();
    if (!seed) return this.getTopAccounts({}, {}, done);
    const parameters = [seed, "", [], app.localization.key, 15];
    const options = { rpc: { ex: true } };
    callBack(app.api.rpc("getrecommendedaccountbyaddress", parameters, options), (accounts: unknown) => {
      if (!Array.isArray(accounts) || !accounts.length) return this.getTopAccounts({}, {}, done);
      sdk.activity.allowRequestAfterFive = false;
      done(accounts);
    });
  };

  /** No node has such a list. */
  getTopAccounts = (_query: object, _options: object, done?: Done<object[]>): void => done?.([]);

  /** The higher, the closer somebody is to the user. */
  commonuserpoint = (address: string, own?: hUserInfo | null): number => {
    const { app, sdk } = this.#platform;
    const isFollowed = own?.relation(address, "subscribes");
    const isFollower = own?.relation(address, "subscribers");
    const isKnown = app.hsdk.userInfo.get(address);
    const points = 1 + (isFollowed ? 100 : 0) + (isFollower ? 20 : 0) + (isKnown ? 40 : 0);
    return (points * sdk.activity.has("users", address).point) / 10;
  };
}
