/** Reads and writes local storage. Records that several tabs change are merged. */
import { storeFreeingSpace } from "#shared/lib/storage/storageQuota";
import { mergeEntries, type Merge } from "./threeWayMerge";

/** The key of each record and its text when it was last read or written, which is the base of the next merge. */
const bases = new WeakMap<object, { key: string; text: string }>();

/** Null if the value is missing, damaged or not accessible. */
function readJson(key: string): any {
  try {
    return JSON.parse(localStorage.getItem(key) ?? "null", (name, value) => (name === "__proto__" ? undefined : value));
  } catch {
    return null;
  }
}

/** Null also if the browser blocks local storage. */
export function readText(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

/** Without a text, removes the entry. A failure is only logged. */
export function writeText(key: string, text?: string | null): void {
  try {
    if (text) localStorage.setItem(key, text);
    else localStorage.removeItem(key);
  } catch (error) {
    console.warn("[corvel] not stored:", key, error);
  }
}

export function storedKeys(): string[] {
  try {
    return Array.from({ length: localStorage.length }, (_, i) => localStorage.key(i) ?? "");
  } catch {
    return [];
  }
}

const isSameKind = <T extends object>(found: unknown, expected: T): found is T =>
  typeof found === "object" && found !== null && Array.isArray(found) === Array.isArray(expected);

/** Returns `empty` if nothing of that kind, a list or an object, is stored. */
export function readStored<T extends object>(key: string, empty: T): T {
  const found = readJson(key);
  const value = isSameKind(found, empty) ? found : empty;
  bases.set(value, { key, text: JSON.stringify(value) });
  return value;
}

/** Merges the changes of other tabs into the value, and returns its key. */
export function mergeStored<T extends object>(key: string, value: T, merge: Merge<T> = mergeEntries): string {
  const base = bases.get(value) ?? { key, text: "null" };
  const theirs = readJson(base.key);
  const isUsable = isSameKind(theirs, value);
  if (isUsable) merge(value, JSON.parse(base.text), theirs);
  // their value is the new base, even if writing the merged one fails
  bases.set(value, { key: base.key, text: JSON.stringify(isUsable ? theirs : null) });
  return base.key;
}

/**
 * Merges the changes of other tabs into the value and writes it to the key from which it was read, or to `key` if it is new.
 * Throws if the storage is full or blocked.
 */
export function writeStored<T extends object>(key: string, value: T, merge?: Merge<T>): void {
  const storedKey = mergeStored(key, value, merge);
  const text = JSON.stringify(value);
  storeFreeingSpace(storedKey, text);
  bases.set(value, { key: storedKey, text });
}
