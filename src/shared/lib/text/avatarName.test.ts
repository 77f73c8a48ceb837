import { expect, test } from "vitest";
import { avatarColorIndex, initialsOf } from "./avatarName";

test.each([
  ["", "?"],
  ["anna  petrova smith", "AP"],
  ["Олег", "О"],
  ["🦊 den", "🦊D"],
  ["Salt & «Bread»", "SB"],
])("initials of '%s'", (name, initials) => {
  expect(initialsOf(name)).toBe(initials);
});

test.each([
  ["?", 0],
  ["", 0],
  ["Lake house", 6],
  ["Anna Petrova", 0],
  ["Mark Weber", 5],
])("colour of '%s'", (name, index) => {
  expect(avatarColorIndex(name)).toBe(index);
});
