/** What is kept in local storage: texts, and tables and lists that several tabs change. */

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

const isTable = (value: any): boolean => typeof value === "object" && value !== null && !Array.isArray(value);
const idOf = (entry: any) => entry?.id ?? entry?.txid;
const isList = (value: any): boolean => Array.isArray(value) && value.every(idOf);
const byId = (list?: any[] | null) => Object.fromEntries((list ?? []).map((entry) => [`id ${idOf(entry)}`, entry]));

export function readStored<T extends object>(key: string, empty: T): T {
  const found = read(() => localStorage.getItem(key));
  const value: T = (isTable(empty) ? isTable(found) : Array.isArray(found)) ? found : empty;
  origins.set(value, { key, text: JSON.stringify(value) });
  return value;
}

/**
 * Writes the value to where it was read, a new one under `key`, and brings into it what other tabs have changed meanwhile.
 * Throws when the storage is full or forbidden.
 */
export function writeStored(key: string, value: object): void {
  const origin = origins.get(value) ?? { key, text: null };
  const before = read(() => origin.text);
  const theirs = read(() => localStorage.getItem(origin.key));
  merge(value, before, theirs);
  const text = JSON.stringify(value);
  localStorage.setItem(origin.key, text);
  origins.set(value, { key: origin.key, text });
}

/** Changes `mine` in place, since somebody may be editing it. What both have changed stays as it is here. */
function merge(mine: any, before: any, theirs: any): any {
  if (isTable(mine) && isTable(theirs)) {
    for (const name of new Set([...Object.keys(before ?? {}), ...Object.keys(theirs)])) {
      mine[name] = merge(mine[name], before?.[name], theirs[name]);
      if (mine[name] === undefined) delete mine[name];
    }
    return mine;
  }
  if (isList(mine) && isList(theirs)) {
    mine.splice(0, mine.length, ...Object.values(merge(byId(mine), byId(before), byId(theirs))));
    return mine;
  }
  return JSON.stringify(mine) === JSON.stringify(before) ? theirs : mine;
}
