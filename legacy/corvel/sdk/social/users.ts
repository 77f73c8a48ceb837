/** Other people: their profiles, names and covers. */
import type { hUserInfo } from "../../../display/index.ts";
import type { Done } from "../../answer.ts";
import type { Platform } from "../../platform.ts";

type People = Record<string, hUserInfo>;

export class Users {
  readonly #platform: Platform;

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
}
