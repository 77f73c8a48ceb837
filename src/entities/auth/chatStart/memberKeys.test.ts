import "fake-indexeddb/auto";
import { alice, boris, openPlatform, signIn } from "#entities/platform/testPlatform";
import { ResoursesDB } from "#entities/platform/sdk/indexedCache";
import { afterAll, expect, it, vi } from "vitest";
import { ChatDatabase } from "#entities/chat/db/index";
import { loadPlatform } from "#entities/platform/appInitializer";
import { hexEncodeName } from "#shared/lib/hexName";
import { carryKeysOver } from "./carryKeysOver";
import { correctMemberKeys, loadMemberKeys } from "./memberKeys";

const platform = await openPlatform();
signIn(alice);
afterAll(() => platform.close());

const ids = [alice, boris].map(({ address }) => hexEncodeName(address));

const keysInUse = async () => (await loadMemberKeys(ids, { forceUpdate: true })).map(({ keys }) => keys);

it("one proxy alone cannot put other keys in the place of those in use", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const [ofAlice, ofBoris] = await keysInUse();
  expect([ofAlice.length, ofBoris.length]).toEqual([12, 12]);
  const withKeys = (keys: string[]) => [{ address: boris.address, id: 2, n: "Boris", k: keys.join() }];

  platform.controls.answer("getuserprofile", withKeys(ofAlice), 2); // to the page, then as one witness of two
  expect(await keysInUse()).toEqual([ofAlice, ofBoris]);
  platform.controls.answer("getuserprofile", withKeys([]), 1);
  expect(await keysInUse()).toEqual([ofAlice, ofBoris]);
  platform.controls.answer("getuserprofile", withKeys(ofAlice), 3);
  expect(await keysInUse()).toEqual([ofAlice, ofAlice]);
  expect(await keysInUse()).toEqual([ofAlice, ofBoris]); // and back, since both say so
});

it("a proxy that answers alone changes no keys: they come from the private key", async () => {
  const [ofAlice, ofBoris] = await keysInUse();
  await platform.controls.stopProxy(1);
  const service = await loadPlatform();
  platform.controls.answer("getuserprofile", [{ ...service.getRawUserProfile(boris.address), k: ofAlice.join() }], 2);
  expect(await keysInUse()).toEqual([ofAlice, ofBoris]);
  await platform.controls.startProxy(1);
});

it("of somebody whom one proxy alone has told of, another's keys end the use of the first, until both agree", async () => {
  const { controls } = platform;
  const hal = controls.createAccount({ name: "Hal" });
  const id = hexEncodeName(hal.address);
  await controls.stopProxy(1);
  controls.lie(0, "getuserprofile", (named: object[]) => named.map((one) => ({ ...one, k: alice.chatKeys.join() })));
  expect(await loadMemberKeys([id])).toMatchObject([{ keys: alice.chatKeys }]);
  await controls.startProxy(1);
  await controls.stopProxy(0);
  expect(await loadMemberKeys([id], { forceUpdate: true })).toMatchObject([{ keys: [] }]);
  await controls.startProxy(0);
  controls.calm();
  expect(await loadMemberKeys([id], { forceUpdate: true })).toMatchObject([{ keys: hal.chatKeys }]);
});

it("of somebody new, keys that the proxies differ about are not used, until a text has shown which are true", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const { controls } = platform;
  const eve = controls.createAccount({ name: "Eve" });
  const id = hexEncodeName(eve.address);
  const service = await loadPlatform();
  await service.api.set.current(service.api.get.proxies()[0].id);
  controls.lie(0, "getuserprofile", ([named]: object[]) => [{ ...named, k: alice.chatKeys.join(), id: 7 }]);
  const honest = { proxy: service.api.get.proxies()[1].id };
  const [{ id: number }] = await service.api.rpc("getuserprofile", [[eve.address]], honest);
  const source = { id: number };
  const [unsure] = await loadMemberKeys([id]);
  expect(unsure.keys).toEqual([]);
  expect(unsure.claims).toContainEqual({ keys: eve.chatKeys, source });
  await controls.stopProxy(1);
  expect(await loadMemberKeys([id], { forceUpdate: true }), "the honest one is away").toMatchObject([{ keys: [] }]);
  await controls.startProxy(1);
  await service.people.acceptKeys(eve.address, eve.chatKeys, number);
  expect(await loadMemberKeys([id], { forceUpdate: true })).toMatchObject([{ keys: eve.chatKeys, source }]);
  controls.calm();
});

it("a made-up number keeps nobody from writing: keys that nobody doubts are used", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const { controls } = platform;
  const [own, other] = ["New device", "Gil"].map((name) => controls.createAccount({ name }));
  signIn(own);
  controls.lie(0, "getuserprofile", (named: object[]) => named.map((profile) => ({ ...profile, id: 7 })));
  const users = [own, other].map(({ address, chatKeys }) => ({ id: hexEncodeName(address), keys: chatKeys }));
  const loaded = await loadMemberKeys(
    users.map(({ id }) => id),
    {},
    users[0],
  );
  expect(loaded).toMatchObject(users);
  expect(loaded.map(({ claims, source }) => [claims?.length, source?.id])).toEqual([
    [2, undefined],
    [2, undefined],
  ]);
  controls.calm();
  signIn(alice);
});

it("keys of somebody new are put right once a slow proxy has contradicted the other", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const { controls } = platform;
  const fay = controls.createAccount({ name: "Fay" });
  const id = hexEncodeName(fay.address);
  const { api } = await loadPlatform();
  await api.set.current(api.get.proxies()[0].id);
  controls.lie(0, "getuserprofile", ([named]: object[]) => [{ ...named, k: alice.chatKeys.join() }]);
  controls.lie(1, "getuserprofile", async (honest: object[]) => {
    await new Promise((resolve) => setTimeout(resolve, 3000));
    return honest;
  });
  expect(await loadMemberKeys([id])).toMatchObject([{ keys: alice.chatKeys }]);
  expect(await correctMemberKeys([id])).toMatchObject([
    { keys: [], claims: expect.arrayContaining([expect.objectContaining({ keys: fay.chatKeys })]) },
  ]);
  controls.calm();
  expect(await loadMemberKeys([id])).toMatchObject([{ keys: fay.chatKeys }]);
  expect(await correctMemberKeys([id])).toEqual([]);
});

it("whom an earlier version has loaded is no stranger", async () => {
  const dora = platform.controls.createAccount({ name: "Dora" });
  const cache = new ResoursesDB("hsdk_production", 1, ["userInfoFull"]);
  const [profile] = await (await loadPlatform()).api.rpc("getuserprofile", [[dora.address]]);
  await cache.set("userInfoFull", 3600, dora.address, profile);
  platform.controls.lie(0, "getuserprofile", ([named]: object[]) => [{ ...named, n: "Mallory", k: "" }]);
  platform.controls.lie(1, "getuserprofile", ([named]: object[]) => [{ ...named, n: "Eve", k: "" }]);
  const users = await loadMemberKeys([hexEncodeName(dora.address)], { forceUpdate: true });
  expect(users).toMatchObject([{ keys: dora.chatKeys, source: { n: "Dora" } }]);
  platform.controls.calm();
});

it("keys that an earlier version used stay in use", async () => {
  const carl = platform.controls.createAccount({ name: "Carl" });
  const id = hexEncodeName(carl.address);
  const db = new ChatDatabase("POwner");
  await db.syncState.put({ key: `keys:${id}`, value: alice.chatKeys });
  await carryKeysOver(db, ids[0]);
  expect(await db.syncState.get(`keys:${id}`)).toBeUndefined();
  db.close();
  platform.controls.answer(
    "getuserprofile",
    [{ address: carl.address, id: 3, n: "Carl", k: boris.chatKeys.join() }],
    2,
  );
  expect(await loadMemberKeys([id])).toMatchObject([{ keys: alice.chatKeys, source: { n: "Carl" } }]);
});
