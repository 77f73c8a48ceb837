/** Cleans up a private key or recovery phrase that the user typed or pasted, and finds mistakes in it. */
import { chainLibrary } from "#entities/platform/legacy";

export type SecretFault =
  { kind: "unknownWord"; word: string } | { kind: "wordCount"; count: number } | { kind: "wordOrder" };

const PHRASE_LENGTHS = [12, 15, 18, 21, 24];

/** Drops list numbers, punctuation and invisible characters. Lower case, since phones capitalise the first word. */
function wordsOf(text: string): string[] {
  const words = text.toLowerCase().match(/[\p{L}\p{M}]+/gu) ?? [];
  const rest = text.replace(/[\p{L}\p{M}\p{Cf}\s.,;:)"'“”„«»-]|\b\d{1,2}\b/gu, "");
  return rest ? [] : words;
}

/** The key or phrase in the form that the chain library accepts. */
export function readSecret(text: string): string {
  const words = wordsOf(text);
  if (words.length > 1) return words.join(" ");
  return text.replace(/[\s\p{Cf}"'“”„«»]/gu, "").replace(/^0x/i, "");
}

/** Why a recovery phrase is invalid. Undefined for a single word, which is meant as a private key. */
export function faultOf(text: string): SecretFault | undefined {
  const words = wordsOf(text);
  if (words.length < 2) return;
  const { english, russian } = chainLibrary().bip39.wordlists as Record<string, { includes(word: string): boolean }>;
  const list = /[а-яё]/.test(words.join("")) ? russian : english;
  const word = words.find((other) => !list.includes(other.normalize("NFKD")) && !list.includes(other));
  if (word) return { kind: "unknownWord", word };
  return PHRASE_LENGTHS.includes(words.length) ? { kind: "wordOrder" } : { kind: "wordCount", count: words.length };
}
