import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { startPlatform, type Platform } from "../../../../devnet/platform/index";
import { Api } from "#entities/platform/node/index";
import { firstRecord } from "#entities/platform/nodeFields";
import { hSDK } from "./index";

let platform: Platform;
let api: Api;
let sdk: hSDK;
const people: string[] = [];
const profileCalls = () => platform.controls.calls.filter(({ call }) => call === "getuserprofile");

beforeEach(async () => {
  platform = await startPlatform();
  for (const [i, name] of ["Alice", "Boris"].entries())
    people[i] = platform.controls.createAccount({ secret: `${i + 1}`.repeat(64), name }).address;
  const app = { options: { listofproxies: platform.proxies }, user: { address: { value: people[0] } } };
  api = new Api(app);
  await api.initIf();
  sdk = new hSDK({ api, app });
});
afterEach(() => platform.close());

test("a known profile is only changed when two proxies agree", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const { controls } = platform;
  const load = async () => {
    await sdk.userInfo.load(people, false, true);
    return people.map((address) => {
      const { name, image, id, keys } = sdk.userInfo.get(address)!;
      return { name, image, id, keys: keys.length };
    });
  };
  const before = await load();
  const lie = (profiles: object[]) =>
    profiles.map((profile, i) => ({ ...profile, id: i, n: "Mallory", i: "https://m.example", k: "" }));
  for (const liar of [0, 1]) {
    controls.clearFaults();
    controls.lie(liar, "getuserprofile", lie);
    expect(await load()).toEqual(before);
  }
  await controls.stopProxy(0);
  expect(await load()).toEqual(before);
  await controls.startProxy(0);
  controls.lie(0, "getuserprofile", lie);
  expect((await load()).map(({ name }) => name)).toEqual(["Alice", "Mallory"]); // the own profile is signed
});

test("an unresponsive proxy delays only unknown profiles, by some seconds", async () => {
  await api.set.current(api.get.proxies()[1].id);
  platform.controls.lie(0, "getuserprofile", () => new Promise(() => {}));
  for (const isShort of [false, true]) {
    const begun = performance.now();
    await sdk.userInfo.load(people, false, true);
    expect(performance.now() - begun < 2400).toBe(isShort);
    expect(people.map((address) => sdk.userInfo.get(address)?.name)).toEqual(["Alice", "Boris"]);
    platform.controls.clearFaults();
    await sdk.userInfo.load(people, false, true);
    platform.controls.lie(0, "getuserprofile", () => new Promise(() => {}));
  }
});

test("a proxy that has not responded lately causes no delay until it responds again", async () => {
  const [silent] = api.get.proxies();
  await silent.api.actualping();
  platform.controls.lie(0, "getuserprofile", () => new Promise(() => {}));
  await sdk.userInfo.load(["P1"]);
  const begun = performance.now();
  await sdk.userInfo.load(["P2"]);
  expect(performance.now() - begun).toBeLessThan(2000);
  expect(silent.isUnresponsive).toBe(true);
  await api.rpc("getnodeinfo", [], { proxy: silent.id });
  expect(silent.isUnresponsive).toBe(false);
});

test("the payee has no name while the proxies disagree on it", async () => {
  const named = () => sdk.userInfo.confirmedName(people[1]);
  await api.set.current(api.get.proxies()[0].id);
  platform.controls.lie(0, "getuserprofile", ([profile]: object[]) => [{ ...profile, n: "Anna" }]);
  await sdk.userInfo.load([people[1]]);
  expect(await named()).toBeUndefined();
  platform.controls.clearFaults();
  expect(await named()).toBe("Boris");
});

test.each([
  ["doesn't know them", []],
  ["returns no list", "none"],
  ["lags and returns an earlier name", ([profile]: object[]) => [{ ...profile, n: "Bob" }]],
])("a new profile is found although one proxy %s", async (_case, answer) => {
  await api.set.current(api.get.proxies()[0].id);
  platform.controls.lie(0, "getuserprofile", answer);
  platform.controls.lie(0, "getmissedinfo", [{ time: 1 }]);
  await sdk.userInfo.load([people[1]]);
  expect(sdk.userInfo.get(people[1])?.name).toBe("Boris");
});

test("the own profile is loaded although one proxy returns a malformed one, and none a transaction id", async () => {
  const { hash } = firstRecord(await api.rpc("getuserprofile", [[people[0]]]));
  for (const [proxy, b] of ["{", "[]"].entries()) {
    platform.controls.lie(proxy, "txunspent", [{ txid: hash, vout: 0, confirmations: 1 }]);
    platform.controls.lie(proxy, "getuserprofile", ([profile]: object[]) => [{ ...profile, b, hash: undefined }]);
  }
  await sdk.userInfo.load([people[0]]);
  expect(sdk.userInfo.get(people[0])).toMatchObject({ name: "Alice", unconfirmed: false });
});

test("ignores the name of a fake profile from one proxy, but not that of a new account", async () => {
  for (const n of ["Boris", " boris"]) {
    platform.controls.lie(0, "getuserprofile", [{ address: "PMallory", id: 9, n, k: "" }]);
    await sdk.userInfo.load(["PMallory"]);
    expect(sdk.userInfo.get("PMallory")).toBeUndefined();
  }
  platform.controls.lie(0, "getuserprofile", []);
  await sdk.userInfo.load([people[1]]);
  expect(sdk.userInfo.get(people[1])?.name).toBe("Boris");
});

test.each([
  ["both proxies", undefined],
  ["only the second proxy", []],
  ["only the second proxy, since the first leaves it out,", ([one]: object[]) => [{ ...one, id: undefined }]],
])("a new account has an id as soon as %s can return it", async (_case, answer) => {
  const [own] = people;
  const { id, ...published } = firstRecord(await api.rpc("getuserprofile", [[own]]));
  await api.set.current(api.get.proxies()[0].id);
  if (answer) platform.controls.lie(0, "getuserprofile", answer);
  platform.controls.lie(0, "getmissedinfo", [{ time: 1 }]);
  sdk.userInfo.keep(own, published);
  await sdk.userInfo.load([own]);
  expect(sdk.userInfo.get(own)?.id).toBe(id);
});

test("loads profiles with one call, and many with several", async () => {
  await sdk.userInfo.load([people[0]]); // the own one
  sdk.userInfo.expire();
  platform.controls.calls.length = 0;
  await Promise.all([sdk.userInfo.load([people[0]]), sdk.userInfo.load(people), sdk.userInfo.load([people[1]], true)]);
  expect(profileCalls()).toHaveLength(3); // both proxies are asked about a new profile
  expect(sdk.userInfo.get(people[1])).toMatchObject({ address: people[1], name: "Boris", id: 1002 });
  expect(sdk.userInfo.get(people[1])!.keys).toHaveLength(12);

  const strangers = Array.from({ length: 100 }, (_, i) => `P${i}`);
  platform.controls.calls.length = 0;
  await sdk.userInfo.load([...people, ...strangers]);
  const asked = profileCalls().map(({ body }) => body.parameters[0].length);
  expect(asked.toSorted()).toEqual([30, 30, 70, 70]); // profiles that one proxy doesn't know are requested from all
  expect(sdk.userInfo.get("P1")).toBeUndefined();
});

test("uses the cached profile while no node responds, except with `update`", async () => {
  await sdk.userInfo.load(people);
  platform.controls.fail("getuserprofile", { error: -32000 }, 99);
  vi.setSystemTime(Date.now() + 3_600_000);
  await sdk.userInfo.load(people);
  expect(sdk.userInfo.get(people[0])?.name).toBe("Alice");
  await expect(sdk.userInfo.load(people, false, true)).rejects.toMatchObject({ code: -32000 });
  await expect(sdk.userInfo.load(["P1"])).rejects.toMatchObject({ code: -32000 });
  vi.useRealTimers();
});

test("loads the user's ratings, without posts that the user has not rated", async () => {
  const content = { c: "Hello", m: "", u: "", t: [], i: [] };
  const [rated, fresh] = [1, 2].map(() => platform.controls.publish(people[1], "share", content));
  platform.controls.mine();
  platform.controls.publish(people[0], "upvoteShare", { share: rated, value: 4 });
  platform.controls.mine();
  expect(await sdk.myScore.load([rated, fresh])).toEqual({ [rated]: { value: 4 } });
  const current = api.get.proxies().indexOf(api.get.current()!);
  platform.controls.lie(current, "getownscores", () => null);
  expect(await sdk.myScore.load([fresh])).toEqual({});
});
