import { afterEach, beforeEach, expect, test } from "vitest";
import { alice, boris, openHost } from "../../testHost.ts";
import { KeyPool } from "./pool.ts";

let host: Awaited<ReturnType<typeof openHost>>;
beforeEach(async () => void (host = await openHost()));
afterEach(() => host.end());

/** What an operation hands to its callback. */
const answerOf = (call: (done: (...answer: any[]) => void) => void) =>
  new Promise<any[]>((done) => call((...answer) => done(answer)));
const tab = () => new KeyPool(host.app.platform);
const packs = () => Object.values(JSON.parse(host.stored.get("pool")!).packs as Record<string, any>);

test("accounts of a device read each other's keys, also after a reload; the stored record tells none", async () => {
  const pool = tab();
  host.signIn(boris);
  await answerOf(pool.init); // has a pack of its own by now
  pool.forget();
  host.signIn(alice);
  const [pack, id] = await answerOf(pool.init);
  const [open] = await answerOf((done) => pool.expand(pack, done));
  expect(await answerOf((done) => pool.add(open, "no key", done))).toEqual([null, "failedkeypair"]);
  await answerOf((done) => pool.add(open, boris.privateKey, done));
  expect(await answerOf((done) => pool.add(open, boris.privateKey, done))).toEqual([null, "hasinthispack"]);
  const [grown] = await answerOf((done) => pool.export(open, done));
  pool.current!.packs[id] = grown;
  pool.save();
  await expect.poll(packs).toHaveLength(1);
  for (const { privateKey } of [alice, boris]) expect(host.stored.get("pool")).not.toContain(privateKey);

  host.signIn(boris);
  const reloaded = tab();
  const [found] = await answerOf(reloaded.init);
  expect(found.addresses).toEqual([alice.address, boris.address]);
  expect(await answerOf((done) => reloaded.dumpKey(found, alice.address, done))).toEqual([alice.privateKey]);
  expect(await answerOf((done) => reloaded.dumpKey(found, "P1", done))).toEqual([null]);
  host.signIn(null);
  expect(await answerOf((done) => reloaded.expand(found, done))).toEqual([null, "state"]);
});

test("tabs of two accounts keep each other's packs; a damaged record is made anew", async () => {
  host.stored.set("pool", "{");
  const [first, second] = [tab(), tab()];
  host.signIn(alice);
  await answerOf(first.init);
  host.signIn(boris);
  await answerOf(second.init);
  host.signIn(alice);
  first.save();
  await expect.poll(() => packs().flatMap(({ addresses }) => addresses)).toEqual([alice.address, boris.address]);
});
