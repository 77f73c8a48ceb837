import { expect, test } from "vitest";
import { mergeProfile, type RawProfile } from "./mergeProfile";

const boris: RawProfile = { address: "PBoris", id: 2, n: "Boris", a: "Hello", b: "[]", k: "true" };
const robert = { ...boris, n: "Robert" };
const stranger = { ...boris, k: "false" };
const unconfirmedBoris = { ...boris, unconfirmed: true };
const inUse: RawProfile = { address: "PBoris", n: "", k: "true", unconfirmed: true, isSigned: true };
const greeting = { ...boris, a: "Hi" };

type Case = [string, RawProfile | undefined, (RawProfile | null)[], Partial<RawProfile> | undefined, RawProfile?];

const others: Case[] = [
  ["a new profile from both proxies", undefined, [boris, boris], boris],
  ["a new profile from one proxy", undefined, [boris], unconfirmedBoris],
  ["a new profile, without the id from one proxy", undefined, [{ ...boris, id: undefined }, boris], boris],
  ["a new profile that one proxy does not know", undefined, [null, boris], { ...unconfirmedBoris, k: undefined }],
  ["the same, signed by the person", undefined, [null, boris], unconfirmedBoris, boris],
  ["an unconfirmed profile that no proxy knows", unconfirmedBoris, [null, null], undefined],
  ["different names", undefined, [boris, robert], { ...unconfirmedBoris, n: "" }],
  ["different keys", undefined, [boris, stranger], { ...unconfirmedBoris, k: undefined }],
  [
    "different keys, one of which is cached but unconfirmed",
    unconfirmedBoris,
    [boris, stranger],
    { ...unconfirmedBoris, k: undefined },
  ],
  ["different keys, one of which is signed", undefined, [stranger, boris], unconfirmedBoris, boris],
  ["a change from one proxy", boris, [{ ...stranger, n: "Robert", reputation: 5 }], { ...boris, reputation: 5 }],
  ["a change from only one of two proxies", boris, [boris, { ...stranger, n: "Robert" }], boris],
  ["a change from both proxies", boris, [robert, robert], robert],
  ["a change from both proxies, with different keys from one", boris, [robert, { ...robert, k: "false" }], robert],
  [
    "a signed change from one proxy, without the name, which could belong to somebody else",
    boris,
    [{ ...robert, a: "Hi" }],
    greeting,
    greeting,
  ],
  ["a deletion from only one of two proxies", boris, [{ ...boris, deleted: true }, boris], { deleted: false }],
  [
    "a deletion that one proxy takes back later",
    { ...boris, deleted: true },
    [boris, { ...boris, deleted: true }],
    { deleted: true },
  ],
  ["a known profile that no proxy knows", boris, [null, null], boris],
  [
    "first keys of a known profile, from one proxy",
    { ...boris, k: "" },
    [stranger],
    { ...stranger, unconfirmed: true },
  ],
  ["keys in use that no proxy returns", inUse, [stranger, { ...boris, k: "other" }], unconfirmedBoris],
  ["keys in use that both proxies contradict", inUse, [stranger, stranger], stranger],
];

const own: Case[] = [
  ["from one proxy", undefined, [boris], unconfirmedBoris],
  ["from one proxy, and signed", undefined, [boris], boris, boris],
  ["different texts", undefined, [boris, { ...boris, a: "Pay me" }], { n: "Boris", a: "" }],
  ["an edit that is not mined yet", greeting, [boris, boris], greeting, greeting],
  ["a change from one proxy, on a device that knows the profile", boris, [{ ...robert, b: '["PMallory"]' }], boris],
];

const cases = [others, own].flatMap((list, i) =>
  list.map(([name, ...one]) => [i ? "the own profile" : "others", name, one] as const),
);

test.each(cases)("%s: %s", (whose, _case, [known, answers, expected, signed]) => {
  const merged = mergeProfile(known, answers, { signed, isOwn: whose !== "others", hasOtherProxies: true });
  if (!expected) return expect(merged).toBeUndefined();
  expect(merged).toMatchObject(expected);
  expect(!!merged?.unconfirmed).toBe(!!expected.unconfirmed);
});

test("a single proxy can change everything but the keys and the id", () => {
  const options = { isOwn: false, hasOtherProxies: false };
  expect(mergeProfile(undefined, [boris], options)).toMatchObject({ ...boris, unconfirmed: false });
  expect(mergeProfile(boris, [{ ...stranger, n: "Robert", id: 7 }], options)).toMatchObject(robert);
});
