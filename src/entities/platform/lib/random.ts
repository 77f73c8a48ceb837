const LETTERS = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";

const fourDigits = () =>
  Math.floor(0x10000 + Math.random() * 0x10000)
    .toString(16)
    .slice(1);

/** An identifier in the form 8-4-4-4-12, or 32 letters. Not for secrets. */
export function makeid(letters = false): string {
  if (letters) return Array.from({ length: 32 }, () => LETTERS[rand(0, LETTERS.length - 1)]).join("");
  const [a, b, c, d, e, f, g, h] = Array.from({ length: 8 }, fourDigits);
  return `${a}${b}-${c}-${d}-${e}-${f}${g}${h}`;
}

/** 32 characters with a fixed prefix. */
export const makesystemid = (letters = false): string => `afafafaf${makeid(letters).slice(8).replaceAll("-", "")}`;

/** A whole number from min to max, both included. */
export function rand(min: number | string, max: number | string): number {
  const from = parseInt(String(min), 10);
  const to = parseInt(String(max), 10);
  return Math.floor(Math.random() * (to - from + 1)) + from;
}

/** Fills the array with cryptographically secure random bytes. */
export function getRandomValues(list: number[]): number[] {
  for (let i = 0; i < list.length; i++) list[i] = crypto.getRandomValues(new Uint8Array(1))[0];
  return list;
}
