/** User choices and other small settings, kept in local storage as JSON. Secrets go into the vault instead. */

import { storeIfSpace } from "./storageQuota";

/** The local storage key of a setting. */
export const storageKey = (name: string) => `kavro-chat:${name}`;

export interface StoredValue<T> {
  /** The stored value when this was called; it does not follow later writes. */
  value: T;
  /** Never fails. False where there was no room: the person has been told, and the choice lasts as long as the page. */
  setLSValue(value: T): boolean;
}

export function useStoredValue<T>(name: string): StoredValue<T | undefined>;
export function useStoredValue<T>(name: string, fallback: T): StoredValue<T>;
export function useStoredValue<T>(name: string, fallback?: T): StoredValue<T | undefined> {
  const key = storageKey(name);
  return { value: read<T>(key) ?? fallback, setLSValue: (value) => storeIfSpace(key, JSON.stringify(value)) };
}

/** Nothing for a missing entry, JSON's null and a text that is not JSON. */
function read<T>(key: string): T | undefined {
  try {
    return JSON.parse(localStorage.getItem(key) || "null") ?? undefined;
  } catch {
    return undefined;
  }
}
