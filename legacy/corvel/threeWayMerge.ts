/**
 * Merges a stored record that two tabs have changed. `ours` is the value in this tab, `base` what the storage held when this
 * tab last read or wrote it, and `theirs` what it holds now. `ours` is changed in place: an editor may have it open.
 */
import { makeid } from "#entities/platform/lib/random";

export type Merge<T = any> = (ours: T, base: T | null | undefined, theirs: T) => T;

const toJson = (value: unknown): string | undefined => JSON.stringify(value);
const isSame = (one: unknown, other: unknown): boolean => toJson(one) === toJson(other);
const isObject = (value: any): boolean => typeof value === "object" && value !== null && !Array.isArray(value);
const idOf = (entry: any) => entry?.id ?? entry?.txid;
const hasOnlyIds = (value: any): boolean => Array.isArray(value) && value.every(idOf);

/** Entries that share an id are numbered. */
function byId(list?: any[] | null): Record<string, any> {
  const counts = new Map<unknown, number>();
  const entries = (list ?? []).map((entry) => {
    const id = idOf(entry);
    counts.set(id, (counts.get(id) ?? 0) + 1);
    return [`id ${id} ${counts.get(id)}`, entry];
  });
  return Object.fromEntries(entries);
}

const replaceItems = (list: any[], items: any[]): any[] => {
  list.splice(0, list.length, ...items);
  return list;
};

/** A key may be any text, such as "constructor". */
const entryOf = (object: any, key: string) => (object && Object.hasOwn(object, key) ? object[key] : undefined);

function mergeObjects(ours: any, base: any, theirs: any, mergeEntry: Merge): any {
  for (const key of new Set([...Object.keys(base ?? {}), ...Object.keys(theirs)])) {
    ours[key] = mergeEntry(entryOf(ours, key), entryOf(base, key), entryOf(theirs, key));
    if (ours[key] === undefined) delete ours[key];
  }
  return ours;
}

/** Whether it is a table of objects. One tab may remove a table that has become empty, while the other adds an entry to it. */
const hasOnlyObjects = (value: any): boolean => isObject(value) && Object.values(value).every(isObject);

/** For settings, flags and histories: merges entry by entry. In a conflict, ours wins. */
export const mergeEntries: Merge = (ours, base, theirs) => {
  if (isSame(theirs, base) || isSame(theirs, ours)) return ours;
  if (isObject(ours) && isObject(theirs)) return mergeObjects(ours, base, theirs, mergeEntries);
  if (hasOnlyObjects(base) && hasOnlyObjects(ours ?? theirs)) {
    const merged = mergeObjects(ours ?? {}, base, theirs ?? {}, mergeEntries);
    return Object.keys(merged).length ? merged : undefined;
  }
  if (hasOnlyIds(ours) && hasOnlyIds(theirs))
    return replaceItems(ours, Object.values(mergeObjects(byId(ours), byId(base), byId(theirs), mergeEntries)));
  return isSame(ours, base) ? theirs : ours;
};

/** For parallel lists: `ids` names the list of ids, `columns` the lists that have a value for each id. */
export const mergeParallelLists =
  (ids: string, ...columns: string[]): Merge<Record<string, any[]>> =>
  (ours, base, theirs) => {
    if (!ours || !theirs) return mergeEntries(ours, base, theirs);
    const isNew = (id: unknown) => !base?.[ids].includes(id);
    const kept = ours[ids].flatMap((id, i) => (theirs[ids].includes(id) || isNew(id) ? i : []));
    const added = theirs[ids].flatMap((id, i) => (isNew(id) && !ours[ids].includes(id) ? i : []));
    for (const name of [ids, ...columns])
      replaceItems(ours[name], [...kept.map((i) => ours[name][i]), ...added.map((i) => theirs[name][i])]);
    return ours;
  };

/** For an object whose entries are merged by `mergeEntry`. */
export const mergeEach =
  (mergeEntry: Merge): Merge =>
  (ours, base, theirs) =>
    mergeObjects(ours, base, theirs, mergeEntry);

const textsIn = (value: any): string[] =>
  typeof value === "string" ? [value] : Object.values(value ?? {}).flatMap((part) => textsIn(part));

/** Whether `document` has all texts of the other one, so that only `document` needs to be kept. */
function contains(document: unknown, { id: _id, ...other }: { id: string }): boolean {
  const json = toJson(document)!;
  return textsIn(other).every((text) => json.includes(toJson(text)!.slice(1, -1)));
}

/** Objects and lists within `ours` stay the same ones. */
function overwrite(ours: any, theirs: any): any {
  if (Array.isArray(ours) && Array.isArray(theirs)) return replaceItems(ours, theirs);
  if (!isObject(ours) || !isObject(theirs)) return theirs;
  for (const key of Object.keys(ours)) if (!(key in theirs)) delete ours[key];
  for (const key of Object.keys(theirs)) ours[key] = overwrite(ours[key], theirs[key]);
  return ours;
}

/** Documents that were overwritten with another tab's version. An open editor may still have the older text, and save it. */
const overwritten = new WeakSet<object>();
/** Copies of other tabs' versions, made in a conflict. A copy is replaced once a version has all of its text. */
const conflictCopies = new WeakSet<object>();

/**
 * For lists of documents that users write. Texts are not merged: if both tabs have changed a document, a copy of their version
 * is added. A document that one tab deletes and the other changes is kept.
 */
export const mergeDocuments: Merge<any[]> = (ours, base, theirs) => {
  const conflicts: { id: string }[] = [];
  const mergeDocument: Merge = (own, old, stored) => {
    if (!own) return isSame(stored, old) ? undefined : stored;
    if (!stored) return isSame(own, old) ? undefined : own;
    const isChangedByThem = !isSame(stored, old);
    if (isSame(own, old)) {
      if (!isChangedByThem) return own;
      overwritten.add(own);
      return overwrite(own, stored);
    }
    if (isChangedByThem || overwritten.has(own)) conflicts.push(stored);
    overwritten.delete(own);
    return own;
  };
  let documents: any[] = Object.values(mergeObjects(byId(ours), byId(base), byId(theirs), mergeDocument));
  for (const theirVersion of conflicts) {
    if (documents.some((document) => contains(document, theirVersion))) continue;
    const copy = { ...theirVersion, id: makeid() };
    conflictCopies.add(copy);
    const isOutdatedCopy = (document: any) => conflictCopies.has(document) && contains(theirVersion, document);
    documents = [...documents.filter((document) => !isOutdatedCopy(document)), copy];
  }
  return replaceItems(ours, documents);
};
