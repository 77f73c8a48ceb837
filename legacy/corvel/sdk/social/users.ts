/** Profiles, names and covers of other users. */
import type { hUserInfo } from "../../../display/index";
import { superXSS } from "../../../lib/index";
import { callBack, type Done, type ErrorFirst } from "../../callbacks";
import type { Platform } from "../../platform";
import { changeSettings } from "./user/settings";
import { mayHaveFreeCoins, requestFreeCoins, type ProxyOptions } from "./users/freeCoins";
import { findAddress, findOwner, replacePattern } from "./users/names";

type Profiles = Record<string, hUserInfo>;

export class Users {
  readonly #platform: Platform;
  storage = {};
  loading = {};
  /** Addresses of users with whom the user has interacted, by their names in lower case. */
  readonly nameaddressstorage: Record<string, string> = Object.create(null);

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  /** Loads the profiles and returns them by address. */
  get = async (
    addresses: string | string[],
    done?: Done<Profiles>,
    isLight?: boolean,
    isReload?: boolean,
  ): Promise<void> => {
    const { userInfo } = this.#platform.app.hsdk;
    const people: Profiles = Object.create(null);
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

  /** An address is returned unchanged. */
  addressByName = (name: string | null | undefined, done: Done<string | null>): void =>
    callBack(findAddress(this.#platform, name), done);

  /** Calls back with the owner's address, with undefined if the name is free, or with false on errors. */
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

  /** Whether the account is allowed to earn with its posts. */
  checkMonetizationOpportunity = (address?: string | null): boolean => {
    const { app, real } = this.#platform;
    const profile = app.hsdk.userInfo.get(address);
    if (!address || !profile || !app.monetization || !app.boost || app.nuvotdisable) return false;
    return Boolean(real[address] || profile.dev);
  };

  /** Whether the account does earn with its posts. Its owner can switch that off. */
  checkMonetization = async (address?: string | null): Promise<boolean> => {
    if (!address || !this.checkMonetizationOpportunity(address)) return false;
    const { accSet } = this.#platform.app.hsdk;
    await accSet.load(address);
    return [true, ""].includes(accSet.get(address)?.monetization ?? false); // empty if the owner has not chosen
  };

  setCover = (url?: string, done?: ErrorFirst<object>): void =>
    changeSettings(this.#platform, { cover: url || "" }, done);
  setMonetization = (isOn?: boolean, done?: ErrorFirst<object>): void =>
    changeSettings(this.#platform, { monetization: Boolean(isOn) }, done);

  // ---- free coins for new accounts ----

  checkFreeMoney = (address: string, done?: Done<boolean>): void =>
    callBack(mayHaveFreeCoins(this.#platform, address), done);
  requestFreeMoney = (done: Done<true | null>, options?: ProxyOptions): void =>
    callBack(requestFreeCoins(this.#platform, options), done);
  /** Older pages call this. */
  requestUnspents = (): void => {};

  // ---- recommended accounts ----

  /** Accounts similar to the one that the user likes most. */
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

  /** Always empty, since the nodes have no such list. */
  getTopAccounts = (_query: object, _options: object, done?: Done<object[]>): void => done?.([]);

  /** Scores how close an account is to the user. */
  commonuserpoint = (address: string, own?: hUserInfo | null): number => {
    const { app, sdk } = this.#platform;
    const isFollowed = own?.relation(address, "subscribes");
    const isFollower = own?.relation(address, "subscribers");
    const isKnown = app.hsdk.userInfo.get(address);
    const points = 1 + (isFollowed ? 100 : 0) + (isFollower ? 20 : 0) + (isKnown ? 40 : 0);
    return (points * sdk.activity.has("users", address).point) / 10;
  };
}
