/** What the device keeps of its user. There is one value for all accounts, so it names the one that it belongs to. */
import type { Platform } from "./platform.ts";
import { readStored, writeStored } from "./stored.ts";

interface Owned {
  account?: string;
}

/** Nobody finds what another account has left. Guests leave nothing. */
export class OwnRecord<T extends object> {
  readonly #platform: Platform;
  readonly #key: () => string;
  readonly #empty: () => T;
  #owner?: string | null;
  #value?: T;

  constructor(platform: Platform, key: () => string, empty: () => T) {
    this.#platform = platform;
    this.#key = key;
    this.#empty = empty;
  }

  /** Of whoever is signed in. It is read when it is first asked for, so that no change replaces what is stored. */
  get value(): T {
    const account = this.#platform.app.user.address.value;
    if (!this.#value || this.#owner !== account) {
      this.#owner = account;
      this.#value = account ? this.#read(account) : this.#empty();
    }
    return this.#value;
  }

  #read(account: string): T {
    this.#dropForeign(account);
    const stored = readStored<Partial<T>>(this.#key(), {});
    return Object.assign(stored, { ...this.#empty(), ...stored, account }) as T;
  }

  #dropForeign(account: string): void {
    const { account: owner } = readStored<Owned>(this.#key(), {});
    if (owner && owner !== account) localStorage.removeItem(this.#key());
  }

  /** What other pages have changed meanwhile comes into the value. Without room for it, it stays in memory. */
  save = (): void => {
    if (!this.#value || !this.#owner) return;
    try {
      this.#dropForeign(this.#owner);
      writeStored(this.#key(), this.#value);
    } catch (error) {
      console.error("[corvel] not kept:", this.#key(), error);
    }
  };

  /** It is read anew when it is next asked for. */
  forget = (): void => void (this.#value = undefined);
}
