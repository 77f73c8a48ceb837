import { expect, test } from "vitest";
import { randomizer, randomizerarray } from "./random";
import { localSearch, stringEqTrig, strToNumHash } from "./similarity";

test.each([
  [stringEqTrig("cat", "cart"), 0.5],
  [stringEqTrig("Hello, World", "helloworld"), 1],
  [stringEqTrig("ЁЛКА", "лка"), 1],
  [stringEqTrig("", "abc"), 0],
  [localSearch("Red apples, green pears", "aples"), 0.75],
  [localSearch("Red apples, green pears", "aples", 0.8), 0],
  [localSearch("Red apples, green pears", "green"), 1],
  [strToNumHash("ab", 10), 5],
])("case %#: %j", (found, expected) => expect(found).toBe(expected));

test("random elements are chosen by their weight, without duplicates", () => {
  const list = [{ id: 1 }, { id: 2, boost: 5 }, { id: 3, boost: 0 }];
  expect(randomizer(list, "boost")).toBe(list[1]);
  expect(randomizer([])).toBeNull();
  const all = randomizerarray(list, 5, "boost");
  expect(all[0]).toBe(list[1]);
  expect(all.map(({ id }) => id).sort()).toEqual([1, 2, 3]);
  expect(randomizerarray([{ id: 1 }, { id: 1 }], 2)).toHaveLength(1);
});
