import { expect, test } from "vitest";
import { en } from "./en";
import { ru } from "./ru";

test("both languages have the same texts with the same placeholders", () => {
  const placeholders = (dictionary: Record<string, string>) =>
    Object.entries(dictionary).map(([key, text]) => [key, ...(text.match(/\{\w+\}/g) ?? []).sort()].join(" "));
  expect(placeholders(ru)).toEqual(placeholders(en));
});
