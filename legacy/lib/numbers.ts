export const boolnum = (value: unknown): boolean => Boolean(value) && value !== "0";

/** Rounds halves away from zero, based on the exact binary value. */
export const toFixed = (value: number, decimals: number): number => Number(value.toFixed(decimals));

/** Rounds halves up. */
export function dround(value: number, decimals: number): number {
  const scale = 10 ** decimals;
  return Math.round(value * scale) / scale;
}
