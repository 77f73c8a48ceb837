import { EMOJI_CATEGORIES } from "./categories";
import { EMOJI_KEYWORDS_EN, EMOJI_KEYWORDS_RU } from "./keywords";

/** First the emoji whose own words hold the text, then whole categories. Nothing for blanks. */
export function searchEmojis(query: string): string[] {
  const text = query.toLowerCase().trim();
  if (!text) return [];
  const holds = (words = "") => words.includes(text);
  const single = EMOJI_CATEGORIES.flatMap(({ emojis }) =>
    emojis.filter((emoji) => holds(EMOJI_KEYWORDS_EN.get(emoji)) || holds(EMOJI_KEYWORDS_RU.get(emoji))),
  );
  const whole = EMOJI_CATEGORIES.filter(({ name, words }) => holds(name.toLowerCase()) || holds(words));
  return [...new Set([...single, ...whole.flatMap(({ emojis }) => emojis)])];
}
