/** What is kept in local storage: texts, and tables and lists that several tabs change. */
import { storeFreeingSpace } from "#shared/lib/storage/storageQuota";
import { joinEntries, type Join } from "./joining";

/** Where a value was read, and as what. */
const origins = new WeakMap<object, { key: string; text: string }>();

/** What is damaged or can't be reached counts as nothing. */
function read(source: () => string | null): any {
  try {
    return JSON.parse(source() ?? "null", (name, value) => (name === "__proto__" ? undefined : value));
  } catch {
    return null;
  }
}

/** Nothing also where the storage is forbidden. */
export function storedText(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

/** Removes it when there is no text. What doesn't fit, or may not be stored, counts only until the page is left. */
export function keepText(key: string, text?: string | null): void {
  try {
    if (text) localStorage.setItem(key, text);
    else localStorage.removeItem(key);
  } catch (error) {
    console.warn("[corvel] not kept:", key, error);
  }
}

export function storedKeys(): string[] {
  try {
    return Array.from({ length: localStorage.length }, (_, i) => localStorage.key(i) ?? "");
  } catch {
    return [];
  }
}

/** Both are lists, or both are tables. */
const isLike = <T extends object>(found: unknown, wanted: T): found is T =>
  typeof found === "object" && found !== null && Array.isArray(found) === Array.isArray(wanted);

export function readStored<T extends object>(key: string, empty: T): T {
  const found = read(() => localStorage.getItem(key));
  const value = isLike(found, empty) ? found : empty;
  origins.set(value, { key, text: JSON.stringify(value) });
  return value;
}

/** Brings into the value what other tabs have changed since it was read or written. */
export function renewStored<T extends object>(key: string, value: T, join: Join<T> = joinEntries): string {
  const origin = origins.get(value) ?? { key, text: "null" };
  const theirs = read(() => localStorage.getItem(origin.key));
  const isUsable = isLike(theirs, value);
  if (isUsable) join(value, JSON.parse(origin.text), theirs);
  // from here on the two are compared with what was found, whether or not the value can be written
  origins.set(value, { key: origin.key, text: JSON.stringify(isUsable ? theirs : null) });
  return origin.key;
}

/**
 * Writes the value to where it was read, a new one under `key`, with what other tabs have changed meanwhile. `join` tells how
 * the two come together. Throws when the storage is full or forbidden.
 */
export function writeStored<T extends object>(key: string, value: T, join?: Join<T>): void {
  const place = renewStored(key, value, join);
  const text = JSON.stringify(value);
  storeFreeingSpace(place, text);
  origins.set(value, { key: place, text });
}
