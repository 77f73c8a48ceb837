import { EMOJI_CATEGORIES } from "./categories";
import { EMOJI_KEYWORDS_EN, EMOJI_KEYWORDS_RU } from "./keywords";

/** Returns first the emoji whose keywords contain the text, then those of matching categories. */
export function searchEmojis(query: string): string[] {
  const text = query.toLowerCase().trim();
  if (!text) return [];
  const isMatch = (words = "") => words.includes(text);
  const matches = EMOJI_CATEGORIES.flatMap(({ emojis }) =>
    emojis.filter((emoji) => isMatch(EMOJI_KEYWORDS_EN.get(emoji)) || isMatch(EMOJI_KEYWORDS_RU.get(emoji))),
  );
  const categories = EMOJI_CATEGORIES.filter(({ name, words }) => isMatch(name.toLowerCase()) || isMatch(words));
  return [...new Set([...matches, ...categories.flatMap(({ emojis }) => emojis)])];
}
