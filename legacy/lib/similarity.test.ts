import { expect, test } from "vitest";
import { randomizer, randomizerarray } from "./random";
import { localSearch, stringEqTrig, strToNumHash } from "./similarity";

test.each([
  ["similar words share some of their trigrams", stringEqTrig("cat", "cart"), 0.5],
  ["capitals, spaces and punctuation are ignored", stringEqTrig("Hello, World", "helloworld"), 1],
  ['the letter "ё" is ignored', stringEqTrig("ЁЛКА", "лка"), 1],
  ["an empty text is similar to nothing", stringEqTrig("", "abc"), 0],
  ["a misspelled word is found", localSearch("Red apples, green pears", "aples"), 0.75],
  ["a higher threshold excludes a misspelled word", localSearch("Red apples, green pears", "aples", 0.8), 0],
  ["an exact match has the highest score", localSearch("Red apples, green pears", "green"), 1],
  ["a text's hash is below the given size", strToNumHash("ab", 10), 5],
])("%s", (_name, found, expected) => expect(found).toBe(expected));

test("random elements are chosen by their weight, without duplicates", () => {
  const list = [{ id: 1 }, { id: 2, boost: 5 }, { id: 3, boost: 0 }];
  expect(randomizer(list, "boost")).toBe(list[1]);
  expect(randomizer([])).toBeNull();
  const all = randomizerarray(list, 5, "boost");
  expect(all[0]).toBe(list[1]);
  expect(all.map(({ id }) => id).sort()).toEqual([1, 2, 3]);
  expect(randomizerarray([{ id: 1 }, { id: 1 }], 2)).toHaveLength(1);
});
