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
  /** The word once for each of its letters, with the replacement in its place. */
  const replaceEachLetter = (word: string, replacement: string) =>
    [...word].map((_, i) => word.slice(0, i) + replacement + word.slice(i + 1));
  // two words that differ in one letter only would be equal here
  const withGap = words.flatMap((word) => replaceEachLetter(word, "_"));
  expect(unique(withGap)).toBe(withGap.length);
  const shortened = new Set(words.flatMap((word) => replaceEachLetter(word, "")));
  expect(words.filter((word) => shortened.has(word))).toEqual([]);
});

test("phrases are generated from the list", () => {
  expect(bip39.entropyToMnemonic(new Uint8Array(16), russian)).toBe(`${"абажур ".repeat(11)}абордаж`);
});

test("a phrase is valid with the list however й is typed, but its language is detected only if й is two characters", () => {
  const phrase = phraseFrom(russian.findIndex((word) => word.includes("\u0306")));
  const typed = phrase.normalize("NFC"); // й as one character
  expect(bip39.validateMnemonic(typed, russian)).toBe(true);
  expect(bip39.validateMnemonickWithLangDetection(phrase)).toBe(true);
  expect(bip39.validateMnemonickWithLangDetection(typed)).toBe(false);
  // the detection hasn't changed the default list
  expect(bip39.getDefaultWordlist()).toBe("english");
  expect(bip39.validateMnemonic(phrase)).toBe(false);
});

/** A phrase that begins with the word at the position. */
function phraseFrom(position: number): string {
  const entropy = new Uint8Array(16);
  entropy[0] = position >> 3;
  entropy[1] = (position & 7) << 5;
  return bip39.entropyToMnemonic(entropy, russian);
}
