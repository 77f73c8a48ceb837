/** Texts that are nearly the same. */

const normalised = (text?: string | null) => (text ?? "").toLowerCase().replace(/[^a-zа-я\d&]/g, "");

function trigrams(text?: string | null): Set<string> {
  const word = `__${normalised(text)}__`;
  return new Set(Array.from({ length: word.length - 2 }, (_, i) => word.slice(i, i + 3)));
}

/** From 0 to 1: how many groups of three letters the two share. */
export function stringEqTrig(a?: string | null, b?: string | null): number {
  const [first, second] = [trigrams(a), trigrams(b)];
  return [...first].filter((group) => second.has(group)).length / Math.max(first.size, second.size);
}

/** How well the query fits the text; 0 where no word of it comes closer than `level`. */
export function localSearch(text = "", query = "", level = 0.6): number {
  if (!text) return 0;
  const [where, what] = [text.toLowerCase(), query.toLowerCase()];
  if (!what || where.includes(what)) return 1;
  const scores = where.split(/[ \t\v\r\n\f,.]+/).map((word) => stringEqTrig(word, what));
  return Math.max(0, ...scores.filter((score) => score > level));
}

/** A whole number below `most` that is always the same for a text. */
export const strToNumHash = (text = "", most = 1): number =>
  Array.from({ length: text.length }, (_, i) => text.charCodeAt(i) % most).reduce((sum, unit) => sum + unit, 0) % most;
