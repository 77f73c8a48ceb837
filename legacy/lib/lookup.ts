/** Values inside trees of maps and lists, named by paths such as "vin.0.coinbase". */

/** The first component of a path and the rest. A first component in single quotes may hold points. */
function splitPath(path: string): [first: string, rest: string] {
  const quoted = /^'([^']*)'?\.?(.*)$/s.exec(path);
  if (quoted) return [quoted[1], quoted[2]];
  const point = path.indexOf(".");
  return point < 0 ? [path, ""] : [path.slice(0, point), path.slice(point + 1)];
}

/** The value at the path, or nothing. */
export function deep(tree: any, path: string): any {
  const [first, rest] = splitPath(path);
  const value = tree ? tree[first] : undefined;
  return rest && value !== undefined ? deep(value, rest) : value;
}

/** Stores a value at a dotted path and makes the maps that are missing on the way. */
export function deepInsert(map: Record<string, any>, path: string, value: unknown): void {
  if (!path) return;
  const names = path.split(".");
  const last = names.pop()!;
  let place = map;
  for (const name of names) {
    // only own members: a path must not lead into what all objects share
    if (!Object.hasOwn(place, name) || !place[name]) define(place, name, {});
    place = place[name];
  }
  define(place, last, value);
}

const define = (map: object, name: string, value: unknown) =>
  Object.defineProperty(map, name, { value, writable: true, enumerable: true, configurable: true });

/** The values, in the order of their texts, joined by points. */
export const toDeepKey = (map: object): string => Object.values(map).sort().join(".");

export const getVars = (map: object): Record<string, unknown> => ({ ...map });

export function getMethods(map: Record<string, any>): Record<string, unknown> {
  const methods: Record<string, unknown> = {};
  for (const name in map) if (typeof map[name] === "function") methods[name] = map[name];
  return methods;
}
