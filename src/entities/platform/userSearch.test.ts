import { expect, test } from "vitest";
import { mapSearchUserRecords } from "./userSearch";

test("neither junk nor a name that can't be decoded hides anybody", () => {
  const answer = [
    null,
    7,
    { address: "PAnna", name: "%D0%90%D0%BD%D0%BD%D0%B0" },
    { address: "PBen", name: "100% Ben" },
    { address: "PCarl", name: "50%2F50 %D0%90" },
  ];
  expect(mapSearchUserRecords(answer).map(({ name }) => name)).toEqual(["Анна", "100% Ben", "50%2F50 А"]);
});
