import { expect, test } from "vitest";
import { mergeProfile, type RawProfile } from "./mergeProfile";

const boris: RawProfile = { address: "PBoris", id: 2, n: "Boris", a: "Hello", b: "[]", k: "true" };
const robert = { ...boris, n: "Robert" };
const stranger = { ...boris, k: "false" };
const heard = { ...boris, unconfirmed: true };
const inUse: RawProfile = { address: "PBoris", n: "", k: "true", unconfirmed: true, isSigned: true };
const greeting = { ...boris, a: "Hi" };

type Case = [string, RawProfile | undefined, (RawProfile | null)[], Partial<RawProfile> | undefined, RawProfile?];

const others: Case[] = [
  ["somebody new, told by two", undefined, [boris, boris], boris],
  ["somebody new, told by one", undefined, [boris], heard],
  ["somebody new, whose number one leaves out", undefined, [{ ...boris, id: undefined }, boris], boris],
  ["somebody new whom one has not heard of", undefined, [null, boris], { ...heard, k: undefined }],
  ["the same, signed", undefined, [null, boris], heard, boris],
  ["nobody", heard, [null, null], undefined],
  ["two names", undefined, [boris, robert], { ...heard, n: "" }],
  ["two keys", undefined, [boris, stranger], { ...heard, k: undefined }],
  ["two keys, of which one was told before", heard, [boris, stranger], { ...heard, k: undefined }],
  ["two keys, of which one is signed", undefined, [stranger, boris], heard, boris],
  ["a change that one tells", boris, [{ ...stranger, n: "Robert", reputation: 5 }], { ...boris, reputation: 5 }],
  ["a change that one tells and one denies", boris, [boris, { ...stranger, n: "Robert" }], boris],
  ["a change that two tell", boris, [robert, robert], robert],
  ["a change that two tell, with other keys from one", boris, [robert, { ...robert, k: "false" }], robert],
  ["a signed change that one tells: a name could be another's", boris, [{ ...robert, a: "Hi" }], greeting, greeting],
  ["a deletion that one tells and one denies", boris, [{ ...boris, deleted: true }, boris], { deleted: false }],
  [
    "a deletion that one denies later",
    { ...boris, deleted: true },
    [boris, { ...boris, deleted: true }],
    { deleted: true },
  ],
  ["a known one whom nobody knows", boris, [null, null], boris],
  ["first keys of a known one, from one alone", { ...boris, k: "" }, [stranger], { ...stranger, unconfirmed: true }],
  ["keys in use that nobody confirms", inUse, [stranger, { ...boris, k: "other" }], heard],
  ["keys in use that two contradict", inUse, [stranger, stranger], stranger],
];

const own: Case[] = [
  ["told by one", undefined, [boris], heard],
  ["told by one, and signed", undefined, [boris], boris, boris],
  ["two texts", undefined, [boris, { ...boris, a: "Pay me" }], { n: "Boris", a: "" }],
  ["an edit that no block has yet", greeting, [boris, boris], greeting, greeting],
  ["another one, to a device that knows it", boris, [{ ...robert, b: '["PMallory"]' }], boris],
];

const cases = [others, own].flatMap((list, i) =>
  list.map(([name, ...one]) => [i ? "the own profile" : "others", name, one] as const),
);

test.each(cases)("%s: %s", (whose, _case, [known, said, expected, signed]) => {
  const believed = mergeProfile(known, said, { signed, isOwn: whose !== "others", hasOthers: true });
  if (!expected) return expect(believed).toBeUndefined();
  expect(believed).toMatchObject(expected);
  expect(!!believed?.unconfirmed).toBe(!!expected.unconfirmed);
});

test("a single proxy can change everything but the keys and the number", () => {
  const circumstances = { isOwn: false, hasOthers: false };
  expect(mergeProfile(undefined, [boris], circumstances)).toMatchObject({ ...boris, unconfirmed: false });
  expect(mergeProfile(boris, [{ ...stranger, n: "Robert", id: 7 }], circumstances)).toMatchObject(robert);
});
