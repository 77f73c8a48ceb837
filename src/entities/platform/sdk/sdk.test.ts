import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { startPlatform, type Platform } from "../../../../devnet/platform/index.ts";
import { Api } from "../node/index.ts";
import { hSDK } from "./index.ts";

let platform: Platform;
let sdk: hSDK;
const people: string[] = [];
const profileCalls = () => platform.controls.calls.filter(({ call }) => call === "getuserprofile");

beforeEach(async () => {
  platform = await startPlatform();
  for (const [i, name] of ["Alice", "Boris"].entries())
    people[i] = platform.controls.createAccount({ secret: `${i + 1}`.repeat(64), name }).address;
  const app = { options: { listofproxies: platform.proxies }, user: { address: { value: people[0] } } };
  const api = new Api(app);
  await api.initIf();
  sdk = new hSDK({ api, app });
});
afterEach(() => platform.close());

test("the own profile comes from two proxies; later one alone can't change anybody's", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const names = async () => {
    await sdk.userInfo.load(people, false, true);
    return people.map((address) => sdk.userInfo.get(address)?.name);
  };
  const lie = people.map((address, id) => ({ address, id, n: "Mallory", k: "" }));
  platform.controls.answer("getuserprofile", lie.slice(0, 1), 2); // to the page, then as one witness of two
  await sdk.userInfo.load(people, false, true);
  expect([sdk.userInfo.get(people[0]), sdk.userInfo.isUnclear(people[0])]).toEqual([undefined, true]);
  expect(await names()).toEqual(["Alice", "Boris"]);
  platform.controls.answer("getuserprofile", lie, 2);
  expect(await names()).toEqual(["Alice", "Boris"]);
  await platform.controls.stopProxy(1);
  platform.controls.answer("getuserprofile", lie, 2);
  expect(await names()).toEqual(["Alice", "Boris"]);
  await platform.controls.startProxy(1);
  platform.controls.answer("getuserprofile", lie, 3);
  expect(await names()).toEqual(["Mallory", "Mallory"]);
});

test("profiles asked for at once come with one call, many with several", async () => {
  await sdk.userInfo.load([people[0]]); // the own one
  sdk.userInfo.expire();
  platform.controls.calls.length = 0;
  await Promise.all([sdk.userInfo.load([people[0]]), sdk.userInfo.load(people), sdk.userInfo.load([people[1]], true)]);
  expect(profileCalls()).toHaveLength(1);
  expect(sdk.userInfo.get(people[1])).toMatchObject({ address: people[1], name: "Boris", id: 1002 });
  expect(sdk.userInfo.get(people[1])!.keys).toHaveLength(12);

  const strangers = Array.from({ length: 100 }, (_, i) => `P${i}`);
  await sdk.userInfo.load([...people, ...strangers]);
  expect(profileCalls().map(({ body }) => body.parameters[0].length)).toEqual([2, 70, 30]);
  expect(sdk.userInfo.get("P1")).toBeUndefined();
});

test("an older copy serves while no node answers, but not who wants to know for sure", async () => {
  await sdk.userInfo.load(people);
  platform.controls.fail("getuserprofile", { error: -32000 }, 3);
  vi.setSystemTime(Date.now() + 3_600_000);
  await sdk.userInfo.load(people);
  expect(sdk.userInfo.get(people[0])?.name).toBe("Alice");
  await expect(sdk.userInfo.load(people, false, true)).rejects.toMatchObject({ code: -32000 });
  await expect(sdk.userInfo.load(["P1"])).rejects.toMatchObject({ code: -32000 });
  vi.useRealTimers();
});

test("own ratings, and a post that can be rated once", async () => {
  const content = { c: "Hello", m: "", u: "", t: [], i: [] };
  const [rated, fresh] = [1, 2].map(() => platform.controls.publish(people[1], "share", content));
  platform.controls.mine();
  platform.controls.publish(people[0], "upvoteShare", { share: rated, value: 4 });
  platform.controls.mine();
  expect(await sdk.myScore.load([rated, fresh], [])).toEqual({ [rated]: { value: 4 } });

  await new Promise<void>((done) => void sdk.node.shares.getbyid([rated, fresh], done));
  expect(sdk.share.get(rated)!.upvote(5)).toBeNull();
  expect(sdk.share.get(fresh)!.upvote(5)).toMatchObject({
    share: { v: fresh },
    address: { v: people[1] },
    value: { v: 5 },
  });
  expect(sdk.share.get("unknown")).toBeUndefined();
});
