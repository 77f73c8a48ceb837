import { isEqual } from "#entities/platform/lib/matching";
import { rand } from "#entities/platform/lib/random";

export const randNum = (min: number, max: number): number => min + (max - min) * Math.random();
export const randInt = (min: number, max: number): number => Math.floor(randNum(min, max));
export const isInt = (value: number): boolean => value % 1 === 0;
export const randone = (): boolean => Math.random() >= 0.5;
export const getRandomFloat = (min: number, max: number, decimals: number): number =>
  Number(randNum(min, max).toFixed(decimals));

/** Picks a random element, weighted by its field `key`. Without any weights, all elements are equally likely. */
export function randomizer<T extends object>(list?: readonly T[] | null, key = "probability"): T | null | undefined {
  if (!list?.length) return null;
  const weightOf = (element: T) => Number((element as Record<string, unknown>)[key]) || 0;
  const ordered = list.toSorted((a, b) => weightOf(b) - weightOf(a));
  const total = ordered.reduce((sum, element) => sum + weightOf(element), 0);
  if (total <= 0) return ordered[rand(0, ordered.length - 1)];
  const draw = getRandomFloat(0, total, 8);
  let passed = 0;
  return ordered.find((element) => {
    const from = passed;
    passed += weightOf(element);
    return from <= draw && draw < passed;
  });
}

/** Picks up to `count` different elements. */
export function randomizerarray<T extends object>(list: readonly T[], count: number, key?: string): T[] {
  let remaining = [...list];
  const picked: T[] = [];
  for (let pick = 0; pick < count; pick++) {
    const element = randomizer(remaining, key);
    if (!element) continue;
    remaining = remaining.filter((other) => !isEqual(other, element, false));
    picked.push(element);
  }
  return picked;
}
