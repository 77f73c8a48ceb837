export const emptyFunction = (): true => true;

export const findIndex = <T>(list: T[], test: (element: T) => boolean): number => list.findIndex((item) => test(item));

export const indexArray = (length?: number): number[] => Array.from({ length: length || 0 }, (_, i) => i);

/** Calls the function for the value, or for all values in nested lists. */
export function apply(value: unknown, action: (value: any) => void): void {
  if (Array.isArray(value)) for (const element of value) apply(element, action);
  else action(value);
}

const isPlain = (value: unknown) =>
  value !== undefined && value !== null && typeof value !== "object" && typeof value !== "function";

/** Whether the value is plain, or an object such as a record's field, whose `v` or `c` is plain. */
export function isVal(value: any): boolean {
  if (typeof value === "function" || (typeof value === "object" && value !== null))
    return isPlain(value.v) || isPlain(value.c);
  return true;
}

/** Groups the elements by the key that `keyOf` returns. Elements without a key are left out. */
export function group<T>(
  elements: T[] | Record<string, T>,
  keyOf: (element: T, index: string | number) => string | number | false | null | undefined,
): Record<string, T[]> {
  const groups: Record<string, T[]> = Object.create(null);
  const entries: [string | number, T][] = Array.isArray(elements) ? [...elements.entries()] : Object.entries(elements);
  for (const [index, element] of entries) {
    const key = keyOf(element, index);
    if (key) (groups[key] ??= []).push(element);
  }
  return groups;
}

export const firstEl = <T>(list?: T[] | null): T | null => (list?.length ? list[0] : null);
export const lastEl = <T>(list?: T[] | null): T | null => (list?.length ? list[list.length - 1] : null);
export const firstEls = <T>(list: T[], count = 0): T[] => list.slice(0, count);
export const lastEls = <T>(list: T[], count = 0): T[] => (count ? list.slice(-count) : []);

/** Returns the last elements, but only if the list is longer than `length` plus `margin`. */
export const lastelements = <T>(list: T[], length = 100, margin = 0): T[] =>
  list.length > length + margin ? lastEls(list, length) : list;

export function prevEl<T>(list: T[], element: T): T {
  return list[Math.max(list.indexOf(element) - 1, 0)];
}

export function nextEl<T>(list: T[], element: T): T {
  const index = list.indexOf(element);
  return list[index < 0 ? list.length - 1 : Math.min(index + 1, list.length - 1)];
}

export function prevElCircle<T>(list: T[], element: T): T {
  const index = list.indexOf(element);
  return list[index > 0 ? index - 1 : list.length - 1];
}

export const nextElCircle = <T>(list: T[], element: T): T => list[(list.indexOf(element) + 1) % list.length];

/** Returns the element after the first one that passes the test. */
export function nextElH<T>(list: T[], test: (element: T) => boolean): T | null {
  const index = list.findIndex((element) => test(element));
  return index < 0 ? null : (list[index + 1] ?? null);
}
