/** What the device keeps of its user: for each account a record of its own, and nothing for guests. */
import type { Platform } from "./platform";
import { keepText, readStored, storedText, writeStored } from "./stored";

interface Owned {
  account?: string;
}

export class OwnRecord<T extends object> {
  readonly #platform: Platform;
  readonly #name: () => string;
  readonly #empty: () => T;
  #owner?: string | null;
  #value?: T;

  constructor(platform: Platform, name: () => string, empty: () => T) {
    this.#platform = platform;
    this.#name = name;
    this.#empty = empty;
  }

  #keyOf = (account?: string | null): string => (account ? `${this.#name()}_${account}` : this.#name());

  /** Of whoever is signed in. */
  key = (): string => this.#keyOf(this.#platform.app.user.address.value);

  /** It is read when it is first asked for, so that no change replaces what is stored. */
  get value(): T {
    const account = this.#platform.app.user.address.value;
    if (!this.#value || this.#owner !== account) {
      this.#owner = account;
      this.#value = account ? this.#read(account) : this.#empty();
    }
    return this.#value;
  }

  #read(account: string): T {
    const key = this.#keyOf(account);
    const stored: Partial<T> = storedText(key) ? readStored(key, {}) : { ...this.#shared(account) };
    return Object.assign(stored, { ...this.#empty(), ...stored }) as T;
  }

  /** All accounts once had one record, which named the account that it belonged to. */
  #shared(account: string): Partial<T> | undefined {
    if (!storedText(this.#name())) return undefined;
    const { account: owner = account, ...shared } = readStored<Partial<T> & Owned>(this.#name(), {});
    return owner === account ? (shared as Partial<T>) : undefined;
  }

  /** What other pages have changed meanwhile comes into the value. Without room for it, it stays in memory. */
  save = (): void => {
    if (!this.#value || !this.#owner) return;
    try {
      writeStored(this.#keyOf(this.#owner), this.#value);
      if (this.#shared(this.#owner)) keepText(this.#name(), null);
    } catch (error) {
      console.error("[corvel] not kept:", this.#keyOf(this.#owner), error);
    }
  };

  /** It is read anew when it is next asked for. */
  forget = (): void => void (this.#value = undefined);
}
