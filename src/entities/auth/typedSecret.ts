/** A private key or recovery phrase as people type and copy it, and what is wrong with it. */
import { chainLibrary } from "#entities/platform/legacy";

export type SecretFault =
  { kind: "unknownWord"; word: string } | { kind: "wordCount"; count: number } | { kind: "wordOrder" };

const PHRASE_LENGTHS = [12, 15, 18, 21, 24];

/** Without the numbers of a list, commas, quotation marks and signs that nobody sees. Phones capitalise the first word. */
function wordsOf(text: string): string[] {
  const words = text.toLowerCase().match(/[\p{L}\p{M}]+/gu) ?? [];
  const rest = text.replace(/[\p{L}\p{M}\p{Cf}\s.,;:)"'“”„«»-]|\b\d{1,2}\b/gu, "");
  return rest ? [] : words;
}

/** One key or one phrase, spelled as the chain library wants it. */
export function readSecret(text: string): string {
  const words = wordsOf(text);
  if (words.length > 1) return words.join(" ");
  return text.replace(/[\s\p{Cf}"'“”„«»]/gu, "").replace(/^0x/i, "");
}

/** Why a text is no phrase, if it was meant as one. */
export function faultOf(text: string): SecretFault | undefined {
  const words = wordsOf(text);
  if (words.length < 2) return;
  const { english, russian } = chainLibrary().bip39.wordlists as Record<string, { includes(word: string): boolean }>;
  const list = /[а-яё]/.test(words.join("")) ? russian : english;
  const word = words.find((other) => !list.includes(other.normalize("NFKD")) && !list.includes(other));
  if (word) return { kind: "unknownWord", word };
  return PHRASE_LENGTHS.includes(words.length) ? { kind: "wordOrder" } : { kind: "wordCount", count: words.length };
}
