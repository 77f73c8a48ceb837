export const boolnum = (value: unknown): boolean => Boolean(value) && value !== "0";

/** Takes the number's exact stored value; a tie goes away from zero. */
export const toFixed = (value: number, decimals: number): number => Number(value.toFixed(decimals));

/** A tie goes up. */
export function dround(value: number, decimals: number): number {
  const scale = 10 ** decimals;
  return Math.round(value * scale) / scale;
}
