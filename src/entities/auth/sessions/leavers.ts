/** Accounts that are signing out. What a page that closes in the middle of it leaves on the device, the next one removes. */
import { storageKey } from "#shared/lib/storage/storedValue";

const PREFIX = storageKey("leaving:");

export const leavers = {
  add(address: string): void {
    try {
      localStorage.setItem(PREFIX + address, "");
    } catch (error) {
      console.warn("[auth] logout not noted:", error); // a full storage must keep nobody signed in
    }
  },
  remove: (address: string): void => localStorage.removeItem(PREFIX + address),
  isMark: (key: string): boolean => key.startsWith(PREFIX),
  list: (): string[] =>
    Object.keys(localStorage)
      .filter((key) => key.startsWith(PREFIX))
      .map((key) => key.slice(PREFIX.length)),
};
