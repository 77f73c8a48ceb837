/**
 * Brings together what two tabs have made of one stored record: `before` is what this tab has last seen in the storage,
 * `theirs` what stands there now. One's own value is changed in place, since somebody may be editing it.
 */
import { makeid } from "#entities/platform/lib/random";

export type Join<T = any> = (mine: T, before: T | null | undefined, theirs: T) => T;

const textOf = (value: unknown): string | undefined => JSON.stringify(value);
const isSame = (one: unknown, other: unknown): boolean => textOf(one) === textOf(other);
const isTable = (value: any): boolean => typeof value === "object" && value !== null && !Array.isArray(value);
const idOf = (entry: any) => entry?.id ?? entry?.txid;
const isListOfNamed = (value: any): boolean => Array.isArray(value) && value.every(idOf);

/** Entries of one id are told apart by their order. */
function byId(list?: any[] | null): Record<string, any> {
  const counts = new Map<unknown, number>();
  const named = (list ?? []).map((entry) => {
    const id = idOf(entry);
    counts.set(id, (counts.get(id) ?? 0) + 1);
    return [`id ${id} ${counts.get(id)}`, entry];
  });
  return Object.fromEntries(named);
}

const refill = (list: any[], entries: any[]): any[] => {
  list.splice(0, list.length, ...entries);
  return list;
};

/** An entry may have any name, also one that all objects know. */
const entryOf = (table: any, name: string) => (table && Object.hasOwn(table, name) ? table[name] : undefined);

function joinTables(mine: any, before: any, theirs: any, joinEntry: Join): any {
  for (const name of new Set([...Object.keys(before ?? {}), ...Object.keys(theirs)])) {
    mine[name] = joinEntry(entryOf(mine, name), entryOf(before, name), entryOf(theirs, name));
    if (mine[name] === undefined) delete mine[name];
  }
  return mine;
}

/** Holds nothing but tables: removed by one tab once it was empty, it may have got a new entry in the other. */
const isFolder = (value: any): boolean => isTable(value) && Object.values(value).every(isTable);

/** For settings, marks and histories: entry by entry. What both have changed stays as it is here. */
export const joinEntries: Join = (mine, before, theirs) => {
  if (isSame(theirs, before) || isSame(theirs, mine)) return mine;
  if (isTable(mine) && isTable(theirs)) return joinTables(mine, before, theirs, joinEntries);
  if (isFolder(before) && isFolder(mine ?? theirs)) {
    const left = joinTables(mine ?? {}, before, theirs ?? {}, joinEntries);
    return Object.keys(left).length ? left : undefined;
  }
  if (isListOfNamed(mine) && isListOfNamed(theirs))
    return refill(mine, Object.values(joinTables(byId(mine), byId(before), byId(theirs), joinEntries)));
  return isSame(mine, before) ? theirs : mine;
};

/** For lists of which the first one names the members and the others hold something for each of them. */
export const joinMembers =
  (names: string, ...others: string[]): Join<Record<string, any[]>> =>
  (mine, before, theirs) => {
    if (!mine || !theirs) return joinEntries(mine, before, theirs);
    const isNew = (member: unknown) => !before?.[names].includes(member);
    const kept = mine[names].flatMap((member, i) => (theirs[names].includes(member) || isNew(member) ? i : []));
    const added = theirs[names].flatMap((member, i) => (isNew(member) && !mine[names].includes(member) ? i : []));
    for (const name of [names, ...others])
      refill(mine[name], [...kept.map((i) => mine[name][i]), ...added.map((i) => theirs[name][i])]);
    return mine;
  };

/** For a table whose entries need a way of their own. */
export const joinEach =
  (joinEntry: Join): Join =>
  (mine, before, theirs) =>
    joinTables(mine, before, theirs, joinEntry);

/** Texts at any depth, but for the entry's own id. */
const textsIn = (value: any): string[] =>
  typeof value === "string" ? [value] : Object.values(value ?? {}).flatMap((part) => textsIn(part));

/** Whether nothing is lost when only `document` stays of the two. */
function contains(document: unknown, { id: _id, ...other }: { id: string }): boolean {
  const text = textOf(document)!;
  return textsIn(other).every((part) => text.includes(textOf(part)!.slice(1, -1)));
}

function replace(mine: any, theirs: any): any {
  if (Array.isArray(mine) && Array.isArray(theirs)) return refill(mine, theirs);
  if (!isTable(mine) || !isTable(theirs)) return theirs;
  for (const name of Object.keys(mine)) if (!(name in theirs)) delete mine[name];
  for (const name of Object.keys(theirs)) mine[name] = replace(mine[name], theirs[name]);
  return mine;
}

/** Documents that hold another tab's text now. An editor that was open before may still show the older one. */
const renewed = new WeakSet<object>();
/** Other tabs' versions that were kept here. A longer one takes the place of the one that it continues. */
const setAside = new WeakSet<object>();

/**
 * For lists of what people write: each document as a whole, since halves of two make no text. Where both have changed one,
 * theirs stays as a document of its own, and what is deleted in one tab stays when the other has changed it.
 */
export const joinDocuments: Join<any[]> = (mine, before, theirs) => {
  const others: { id: string }[] = [];
  const join: Join = (own, known, stored) => {
    if (!own) return isSame(stored, known) ? undefined : stored;
    if (!stored) return isSame(own, known) ? undefined : own;
    const isChangedThere = !isSame(stored, known);
    if (isSame(own, known)) {
      if (!isChangedThere) return own;
      renewed.add(own);
      return replace(own, stored);
    }
    if (isChangedThere || renewed.has(own)) others.push(stored);
    renewed.delete(own);
    return own;
  };
  let documents: any[] = Object.values(joinTables(byId(mine), byId(before), byId(theirs), join));
  for (const other of others) {
    if (documents.some((document) => contains(document, other))) continue;
    const kept = { ...other, id: makeid() };
    setAside.add(kept);
    documents = [...documents.filter((document) => !setAside.has(document) || !contains(other, document)), kept];
  }
  return refill(mine, documents);
};
