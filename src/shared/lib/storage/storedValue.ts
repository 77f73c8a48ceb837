/** User choices and other small settings, kept in local storage as JSON. Secrets go into the vault instead. */

import { storeIfSpace } from "./storageQuota";

/** The local storage key of a setting. */
export const storageKey = (name: string) => `kavro-chat:${name}`;

export interface StoredValue<T> {
  /** The stored value when this was called; it does not follow later writes. */
  value: T;
  /** Never throws. False when local storage is full: the user sees a notice, and the value is lost when the page closes. */
  setLSValue(value: T): boolean;
}

export function useStoredValue<T>(name: string): StoredValue<T | undefined>;
export function useStoredValue<T>(name: string, fallback: T): StoredValue<T>;
export function useStoredValue<T>(name: string, fallback?: T): StoredValue<T | undefined> {
  const key = storageKey(name);
  return { value: read<T>(key) ?? fallback, setLSValue: (value) => storeIfSpace(key, JSON.stringify(value)) };
}

/** Undefined for a missing entry, for `null` and for a text that is not JSON. */
function read<T>(key: string): T | undefined {
  try {
    return JSON.parse(localStorage.getItem(key) || "null") ?? undefined;
  } catch {
    return undefined;
  }
}
