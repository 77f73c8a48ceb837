/** Reads and sets values in nested objects and lists, by paths such as "vin.0.coinbase". */

/** Splits off the first key. It may contain dots if it is in single quotes. */
function splitPath(path: string): [first: string, rest: string] {
  const quoted = /^'([^']*)'?\.?(.*)$/s.exec(path);
  if (quoted) return [quoted[1], quoted[2]];
  const point = path.indexOf(".");
  return point < 0 ? [path, ""] : [path.slice(0, point), path.slice(point + 1)];
}

/** The value at the path, or undefined. */
export function deep(tree: any, path: string): any {
  const [key, rest] = splitPath(path);
  const value = tree ? tree[key] : undefined;
  return rest && value !== undefined ? deep(value, rest) : value;
}

/** Sets the value at the path, and creates missing objects. */
export function deepInsert(map: Record<string, any>, path: string, value: unknown): void {
  if (!path) return;
  const names = path.split(".");
  const last = names.pop()!;
  let target = map;
  for (const name of names) {
    // only own properties, so that a path like "constructor" doesn't change shared objects
    if (!Object.hasOwn(target, name) || !target[name]) define(target, name, {});
    target = target[name];
  }
  define(target, last, value);
}

const define = (map: object, name: string, value: unknown) =>
  Object.defineProperty(map, name, { value, writable: true, enumerable: true, configurable: true });

/** Joins the sorted values with dots. */
export const toDeepKey = (map: object): string => Object.values(map).sort().join(".");

export const getVars = (map: object): Record<string, unknown> => ({ ...map });

export function getMethods(map: Record<string, any>): Record<string, unknown> {
  const methods: Record<string, unknown> = {};
  for (const name in map) if (typeof map[name] === "function") methods[name] = map[name];
  return methods;
}
