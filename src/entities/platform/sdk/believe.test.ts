import { expect, test } from "vitest";
import { believe, type RawProfile } from "./believe.ts";

const boris: RawProfile = { address: "PBoris", id: 2, n: "Boris", a: "Hello", b: "[]", k: "true" };
const robert = { ...boris, n: "Robert" };
const stranger = { ...boris, k: "false" };
const keyless = { ...boris, k: "" };
const heard = { ...boris, unconfirmed: true };
const claims = [
  { id: 2, k: "false" },
  { id: 2, k: "true" },
];
const disputed = { ...heard, k: undefined, claims };
const doubted: RawProfile = { ...heard, n: "", disputed: ["n"] };
const inUse: RawProfile = { address: "PBoris", n: "", k: "true", unconfirmed: true, isProven: true };

type Case = [string, RawProfile | undefined, (RawProfile | null)[], Partial<RawProfile> | undefined];

const others: Case[] = [
  ["somebody new, told by two", undefined, [boris, boris], boris],
  ["somebody new, told by one", undefined, [boris], heard],
  ["somebody new whom one has not heard of", undefined, [null, boris], heard],
  ["nobody", heard, [null, null], undefined],
  ["two names", undefined, [boris, robert], { ...heard, n: "" }],
  ["two numbers", undefined, [boris, { ...boris, id: 7 }], { id: undefined, k: "true", unconfirmed: true }],
  ["two keys", undefined, [boris, stranger], { n: "Boris", k: undefined, claims: [{ k: "true" }, { k: "false" }] }],
  [
    "two keys, one after the other",
    heard,
    [stranger],
    { ...heard, k: undefined, claims: [{ k: "false" }, { k: "true" }] },
  ],
  ["two keys, and one falls silent", disputed, [stranger], disputed],
  ["keys that a text has refuted, and another's", { ...disputed, claims: claims.slice(0, 1) }, [boris], disputed],
  ["two names, and one falls silent", doubted, [{ ...robert, a: "Hi" }], { ...heard, n: "", a: "Hi" }],
  ["two names, and then the same", doubted, [robert, robert], robert],
  ["two keys, and then the same", disputed, [boris, boris], boris],
  ["a change that one tells", boris, [{ ...stranger, n: "Robert", reputation: 5 }], { ...boris, reputation: 5 }],
  ["a change that one tells and one denies", boris, [boris, { ...stranger, n: "Robert" }], boris],
  ["a change that two tell", boris, [robert, robert], robert],
  ["a change that two tell, with other keys from one", boris, [robert, { ...robert, k: "false" }], robert],
  ["a known one whom nobody knows", boris, [null, null], boris],
  ["first keys of a known one, from one alone", keyless, [stranger, keyless], { ...stranger, unconfirmed: true }],
  ["keys in use that nobody confirms", inUse, [stranger, { ...boris, k: "other" }], boris],
  ["keys in use that two contradict", inUse, [stranger, stranger], stranger],
];

const own: Case[] = [
  ["told by one", undefined, [boris], heard],
  ["which one has not heard of", undefined, [null, boris], { n: "", a: "", unconfirmed: true }],
  ["two texts", undefined, [boris, { ...boris, a: "Pay me" }], { n: "", a: "", unconfirmed: true }],
  ["two keys", undefined, [boris, stranger], { n: "Boris", k: undefined, unconfirmed: false }],
  ["keys that one leaves out", undefined, [keyless, boris], { ...boris, unconfirmed: false }],
  ["another one, to a device that knows it", boris, [{ ...robert, b: '["PMallory"]' }], boris],
];

const cases = [others, own].flatMap((list, i) =>
  list.map((one) => [i ? "the own profile" : "others", ...one] as const),
);

test.each(cases)("%s: %s", (whose, _case, known, said, expected) => {
  const believed = believe(known, said, { isOwn: whose !== "others", hasOthers: true });
  if (!expected) return expect(believed).toBeUndefined();
  expect(believed).toMatchObject(expected);
  expect(!!believed?.unconfirmed).toBe(!!expected.unconfirmed);
});

test("the only proxy there is changes all but keys and number", () => {
  const circumstances = { isOwn: false, hasOthers: false };
  expect(believe(undefined, [boris], circumstances)).toMatchObject({ ...boris, unconfirmed: false });
  expect(believe(boris, [{ ...stranger, n: "Robert", id: 7 }], circumstances)).toMatchObject(robert);
});
