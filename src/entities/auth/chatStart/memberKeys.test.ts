import "fake-indexeddb/auto";
import { alice, boris, openPlatform, signIn } from "#entities/platform/testPlatform";
import { ResoursesDB } from "#entities/platform/sdk/indexedCache";
import { afterAll, describe, expect, it, vi } from "vitest";
import { ChatDatabase } from "#entities/chat/db/index";
import { loadPlatform } from "#entities/platform/appInitializer";
import { hexEncodeName } from "#entities/platform/hexName";
import { firstRecord } from "#entities/platform/nodeFields";
import { migratePeerKeys } from "./migratePeerKeys";
import { loadMemberKeys } from "./memberKeys";

const platform = await openPlatform();
signIn(alice);
afterAll(() => platform.close());

const ids = [alice, boris].map(({ address }) => hexEncodeName(address));

const keysInUse = async () => (await loadMemberKeys(ids, { forceUpdate: true })).map(({ keys }) => keys);

it("replaces keys in use only when both proxies return the new ones", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const [ofAlice, ofBoris] = await keysInUse();
  expect([ofAlice.length, ofBoris.length]).toEqual([12, 12]);
  const withKeys = (keys: string[]) => [{ address: boris.address, id: 2, n: "Boris", k: keys.join() }];

  platform.controls.answer("getuserprofile", withKeys(ofAlice), 2); // one answer for the profile, one for its check
  expect(await keysInUse()).toEqual([ofAlice, ofBoris]);
  platform.controls.answer("getuserprofile", withKeys([]), 1);
  expect(await keysInUse()).toEqual([ofAlice, ofBoris]);
  platform.controls.answer("getuserprofile", withKeys(ofAlice), 3);
  expect(await keysInUse()).toEqual([ofAlice, ofAlice]);
  expect(await keysInUse()).toEqual([ofAlice, ofBoris]); // both proxies return the old ones again
});

it("keeps known keys while only one proxy responds", async () => {
  const [ofAlice, ofBoris] = await keysInUse();
  await platform.controls.stopProxy(1);
  const service = await loadPlatform();
  platform.controls.answer("getuserprofile", [{ ...service.getRawUserProfile(boris.address), k: ofAlice.join() }], 2);
  expect(await keysInUse()).toEqual([ofAlice, ofBoris]);
  await platform.controls.startProxy(1);
});

describe.each([true, false])("keys of an unknown user, when nodes return the profile's transaction: %s", (isNamed) => {
  const { controls } = platform;
  const withoutHash = (profile: object) => ({ ...profile, ...(!isNamed && { hash: undefined }) });
  const lie = (proxy: number, fields = {}) =>
    controls.lie(proxy, "getuserprofile", (profiles: object[]) =>
      profiles.map((profile) => ({ ...withoutHash(profile), ...fields })),
    );
  const ofAlice = { k: alice.chatKeys.join() };
  const load = async (person: typeof alice) =>
    (await loadMemberKeys([hexEncodeName(person.address)], { forceUpdate: true }))[0].keys;

  it("are accepted from the only proxy that responds", async () => {
    const hal = controls.createAccount({ name: `Hal ${isNamed}` });
    lie(0);
    await controls.stopProxy(1);
    expect(await load(hal)).toEqual(hal.chatKeys);
    await controls.startProxy(1);
  });

  it("are not used when one of two proxies returns false ones", async () => {
    const eve = controls.createAccount({ name: `Eve ${isNamed}` });
    lie(0, ofAlice);
    lie(1);
    expect(await load(eve)).toEqual(isNamed ? eve.chatKeys : []);
    await controls.stopProxy(1);
    await load(eve);
    await controls.startProxy(1);
    expect(await load(eve)).toEqual(isNamed ? eve.chatKeys : []);
    lie(0);
    expect(await load(eve)).toEqual(eve.chatKeys);
    controls.clearFaults();
  });
});

it("encrypts messages although one proxy returns a false account number", async () => {
  const { controls } = platform;
  const [own, other] = ["New device", "Gil"].map((name) => controls.createAccount({ name }));
  signIn(own);
  controls.lie(0, "getuserprofile", (named: object[]) => named.map((profile) => ({ ...profile, id: 7 })));
  const users = [own, other].map(({ address, chatKeys }) => ({ id: hexEncodeName(address), keys: chatKeys }));
  const wanted = users.map(({ id }) => id);
  expect(await loadMemberKeys(wanted, {}, users[0])).toMatchObject(users);
  controls.clearFaults();
  signIn(alice);
});

it("keeps the name and keys of a deleted account, except those that only one proxy has returned", async () => {
  const { controls } = platform;
  const [finn, gina] = ["Finn", "Gina"].map((name) => controls.createAccount({ name }));
  const load = ({ address }: typeof alice) => loadMemberKeys([hexEncodeName(address)], { forceUpdate: true });
  await load(finn);
  for (const proxy of [0, 1]) {
    controls.lie(proxy, "getuserprofile", ([profile]: object[]) => [{ ...profile, deleted: true }]);
    expect(!!(await load(finn))[0].source?.deleted).toBe(false);
    controls.clearFaults();
  }
  controls.lie(0, "getuserprofile", [{ address: gina.address, id: 5, n: "Mallory", k: alice.chatKeys.join() }]);
  await controls.stopProxy(1);
  expect(await load(gina)).toMatchObject([{ keys: alice.chatKeys }]);
  await controls.startProxy(1);
  controls.clearFaults();

  for (const proxy of [0, 1])
    controls.lie(proxy, "getuserprofile", ([{ address }]: { address: string }[]) => [{ address, deleted: true }]);
  expect(await load(finn)).toMatchObject([{ keys: finn.chatKeys, source: { n: "Finn", deleted: true } }]);
  expect(await load(gina)).toMatchObject([{ keys: [], source: { deleted: true } }]);
  controls.clearFaults();
});

it("trusts a profile cached by an earlier version", async () => {
  const dora = platform.controls.createAccount({ name: "Dora" });
  const cache = new ResoursesDB("hsdk_production", 5, ["userInfoFull"]);
  const profile = firstRecord(await (await loadPlatform()).api.rpc("getuserprofile", [[dora.address]]));
  await cache.set("userInfoFull", 3600, dora.address, profile);
  platform.controls.lie(0, "getuserprofile", ([named]: object[]) => [{ ...named, n: "Mallory", k: "" }]);
  platform.controls.lie(1, "getuserprofile", ([named]: object[]) => [{ ...named, n: "Eve", k: "" }]);
  const users = await loadMemberKeys([hexEncodeName(dora.address)], { forceUpdate: true });
  expect(users).toMatchObject([{ keys: dora.chatKeys, source: { n: "Dora" } }]);
  platform.controls.clearFaults();
});

it("keeps using the keys that an earlier version stored", async () => {
  const carl = platform.controls.createAccount({ name: "Carl" });
  const id = hexEncodeName(carl.address);
  const db = new ChatDatabase("POwner");
  await db.syncState.put({ key: `keys:${id}`, value: alice.chatKeys });
  await migratePeerKeys(db, ids[0]);
  expect(await db.syncState.get(`keys:${id}`)).toBeUndefined();
  db.close();
  const profile = { address: carl.address, id: 3, n: "Carl" };
  platform.controls.lie(0, "getuserprofile", [{ ...profile, k: boris.chatKeys.join() }]);
  platform.controls.lie(1, "getuserprofile", [profile]);
  expect(await loadMemberKeys([id])).toMatchObject([{ keys: alice.chatKeys, source: { n: "Carl" } }]);
});
