/** Fuzzy text search based on trigrams. */

const normalize = (text?: string | null) => (text ?? "").toLowerCase().replace(/[^a-zа-я\d&]/g, "");

function trigrams(text?: string | null): Set<string> {
  const word = `__${normalize(text)}__`;
  return new Set(Array.from({ length: word.length - 2 }, (_, i) => word.slice(i, i + 3)));
}

/** The share of common trigrams, from 0 to 1. */
export function stringEqTrig(a?: string | null, b?: string | null): number {
  const [first, second] = [trigrams(a), trigrams(b)];
  return [...first].filter((group) => second.has(group)).length / Math.max(first.size, second.size);
}

/** Scores how well the query matches a word of the text. Scores up to `level` count as 0. */
export function localSearch(text = "", query = "", level = 0.6): number {
  if (!text) return 0;
  const [haystack, needle] = [text.toLowerCase(), query.toLowerCase()];
  if (!needle || haystack.includes(needle)) return 1;
  const scores = haystack.split(/[ \t\v\r\n\f,.]+/).map((word) => stringEqTrig(word, needle));
  return Math.max(0, ...scores.filter((score) => score > level));
}

/** A simple hash: a number from 0 to `size` - 1. */
export const strToNumHash = (text = "", size = 1): number =>
  Array.from({ length: text.length }, (_, i) => text.charCodeAt(i) % size).reduce((sum, unit) => sum + unit, 0) % size;
