import { expect, test } from "vitest";
import { bip39 } from "../index";
import { russian } from "./russian";

const words = russian.map((word) => word.normalize("NFC"));
const unique = (list: string[]) => new Set(list).size;

test("has 2048 sorted words of 4 to 8 Russian letters without ё, with unique first four letters", () => {
  expect(words.filter((word) => !/^[а-я]{4,8}$/.test(word))).toEqual([]);
  expect([words.length, unique(words), unique(words.map((word) => word.slice(0, 4)))]).toEqual([2048, 2048, 2048]);
  expect(russian.toSorted()).toEqual(russian);
  expect([...words.slice(0, 5), ...words.slice(-4)].join(" ")).toBe(
    "абажур абзац абонент абордаж абрикос ячейка ячмень ящерица ящик",
  );
});

test("й is stored as two characters", () => {
  expect(russian.filter((word) => word.includes("и\u0306"))).toHaveLength(120);
  expect(russian.filter((word) => word !== word.normalize("NFKD"))).toEqual([]);
});

test("one wrong, missing or added letter never makes another word", () => {
  const letters = (word: string) => [...word].map((_, i) => [word.slice(0, i), word.slice(i + 1)]);
  const withGap = words.flatMap((word) => letters(word).map((parts) => parts.join("_")));
  expect(unique(withGap)).toBe(withGap.length);
  const shortened = new Set(words.flatMap((word) => letters(word).map((parts) => parts.join(""))));
  expect(words.filter((word) => shortened.has(word))).toEqual([]);
});

test("phrases are accepted with the list, however й is typed", () => {
  expect(bip39.entropyToMnemonic(new Uint8Array(16), russian)).toBe(`${"абажур ".repeat(11)}абордаж`);
  const phrase = phraseFrom(russian.findIndex((word) => word.includes("\u0306")));
  expect(bip39.validateMnemonic(phrase)).toBe(false);
  expect(bip39.validateMnemonic(phrase.normalize("NFC"), russian)).toBe(true);
  expect(bip39.validateMnemonickWithLangDetection(phrase)).toBe(true);
  expect(bip39.validateMnemonickWithLangDetection(phrase.normalize("NFC"))).toBe(false);
  expect(bip39.getDefaultWordlist()).toBe("english");
});

/** A phrase that begins with the word at the position. */
function phraseFrom(position: number): string {
  const entropy = new Uint8Array(16);
  entropy[0] = position >> 3;
  entropy[1] = (position & 7) << 5;
  return bip39.entropyToMnemonic(entropy, russian);
}
