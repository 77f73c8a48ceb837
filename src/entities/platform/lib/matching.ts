/**
 * Finds elements that match a pattern. A pattern is a value, a predicate, or an object (or list) with a pattern for each
 * member that matters.
 */

/** With `any`, it is enough that one member matches; otherwise all members of the pattern have to match. */
export function isEqual(candidate: any, pattern: any, any = true): boolean {
  if (candidate === undefined || pattern === undefined) return candidate === pattern;
  if (typeof pattern === "function") return pattern(candidate);
  if (typeof candidate !== typeof pattern) return false;
  if (typeof pattern !== "object" || pattern === null) return candidate === pattern;
  const matches = (name: string) => isEqual(candidate?.[name], pattern[name], any);
  return any ? Object.keys(pattern).some(matches) : Object.keys(pattern).every(matches);
}

const indexOfMatch = (list: unknown[], pattern: unknown) =>
  list.findIndex((element) => isEqual(element, pattern, false));

/** Removes the first match and returns it, or false. */
export function removeEqual<T>(list: T[], pattern: unknown): T | false {
  const removed = removeEqualRIObj(list, pattern);
  return removed ? removed.el : false;
}

export function removeEqualRIObj<T>(list: T[], pattern: unknown): { el: T; index: number } | null {
  const index = indexOfMatch(list, pattern);
  return index < 0 ? null : { el: list.splice(index, 1)[0], index };
}

/** Replaces the first match and returns it, or false. */
export function replaceEqual<T>(list: T[], pattern: unknown, replacement: T): T | false {
  const index = indexOfMatch(list, pattern);
  return index < 0 ? false : list.splice(index, 1, replacement)[0];
}
