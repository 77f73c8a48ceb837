/**
 * A record in local storage for each account, such as its settings. Guests have an empty one that isn't stored. `name` gives
 * the key without the account's address.
 */
import type { Platform } from "./platform";
import { readStored, readText, writeStored, writeText } from "./localStorage";

/** The old format: one record for all accounts, which named its owner. */
interface SharedRecord {
  account?: string;
}

export class AccountRecord<T extends object> {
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

  /** The key for the signed-in account. */
  key = (): string => this.#keyOf(this.#platform.app.user.address.value);

  /** Read from storage at the first access, so that a change never overwrites the stored record. */
  get value(): T {
    const account = this.#platform.app.user.address.value;
    if (!this.#value || this.#owner !== account) {
      this.#owner = account;
      this.#value = account ? this.#load(account) : this.#empty();
    }
    return this.#value;
  }

  #load(account: string): T {
    const key = this.#keyOf(account);
    const stored: Partial<T> = readText(key) ? readStored(key, {}) : { ...this.#readShared(account) };
    // missing fields are added in place, since `writeStored` finds the base of the next merge by this object
    return Object.assign(stored, { ...this.#empty(), ...stored }) as T;
  }

  #readShared(account: string): Partial<T> | undefined {
    if (!readText(this.#name())) return undefined;
    const { account: owner = account, ...shared } = readStored<Partial<T> & SharedRecord>(this.#name(), {});
    return owner === account ? (shared as Partial<T>) : undefined;
  }

  /** Merges the changes of other tabs into the value. If the storage is full, the value stays in memory. */
  save = (): void => {
    if (!this.#value || !this.#owner) return;
    try {
      writeStored(this.#keyOf(this.#owner), this.#value);
      if (this.#readShared(this.#owner)) writeText(this.#name(), null);
    } catch (error) {
      console.error("[corvel] not stored:", this.#keyOf(this.#owner), error);
    }
  };

  /** The next access reads the record again. */
  forget = (): void => void (this.#value = undefined);
}
