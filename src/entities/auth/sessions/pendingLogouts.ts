/** Accounts whose logout has begun. When the page closes before the account's data is removed, the next page finishes it. */
import { storageKey } from "#shared/lib/storage/storedValue";

const PREFIX = storageKey("leaving:");

export const pendingLogouts = {
  add(address: string): void {
    try {
      localStorage.setItem(PREFIX + address, "");
    } catch (error) {
      console.warn("[auth] logout not noted:", error); // the logout goes on with a full storage, too
    }
  },
  remove: (address: string): void => localStorage.removeItem(PREFIX + address),
  hasKey: (key: string): boolean => key.startsWith(PREFIX),
  list: (): string[] =>
    Object.keys(localStorage)
      .filter((key) => key.startsWith(PREFIX))
      .map((key) => key.slice(PREFIX.length)),
};
