import { afterEach, beforeEach, expect, test } from "vitest";
import { accountFromKey } from "../../../../devnet/accounts";
import { alice, answerOf, boris, openHost } from "../../testHost";
import { KeyPool } from "./pool";

let host: Awaited<ReturnType<typeof openHost>>;
beforeEach(async () => void (host = await openHost()));
afterEach(() => host.end());

/** The key pool of another tab. */
const tab = () => new KeyPool(host.app.platform);
const packs = () => Object.values(JSON.parse(host.stored.get("pool")!).packs as Record<string, any>);

test("accounts of a device can read each other's keys, which are encrypted in the storage", async () => {
  const pool = tab();
  host.signIn(boris);
  await answerOf(pool.init); // creates its own pack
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

test("tabs of two accounts keep each other's packs, and a damaged record is replaced", async () => {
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

test("accounts that two tabs add to a pack are both kept, and members of another pack are rejected", async () => {
  const [carol, dora, emil] = ["c3", "d4", "e5"].map((digits) => accountFromKey(digits.repeat(32)));
  const join = async (pool: KeyPool, key: string) => {
    const [pack, id] = pool.getPack(alice.address)!;
    const [open] = await answerOf((done) => pool.expand(pack, done));
    const [, code] = await answerOf((done) => pool.add(open, key, done));
    if (code) return code;
    [pool.current!.packs[id]] = await answerOf((done) => pool.export(open, done));
    pool.save();
  };
  host.signIn(alice);
  const [first, second, foreign] = [tab(), tab(), tab()];
  await answerOf(first.init);
  await answerOf(second.init);
  await join(first, carol.privateKey);
  await join(second, dora.privateKey);
  await expect.poll(() => packs().map(({ addresses }) => addresses.length)).toEqual([3]);

  host.signIn(dora);
  const [pack] = await answerOf(foreign.init);
  for (const { address, privateKey } of [alice, carol, dora])
    expect(await answerOf((done) => foreign.dumpKey(pack, address, done))).toEqual([privateKey]);
  host.signIn(emil);
  const [own] = await answerOf(foreign.init);
  const [open] = await answerOf((done) => foreign.expand(own, done));
  host.signIn(alice);
  const [last] = await answerOf((done) => first.expand(first.getPack(alice.address)![0], done));
  first.remove(first.getPack(alice.address)![0], carol.address);
  first.save();
  second.save(); // its list still contains carol
  await expect.poll(() => packs().map(({ addresses }) => addresses.length)).toEqual([2, 1]);
  expect(last.addresses).toContain(carol.address);
  expect(await answerOf((done) => foreign.add(open, dora.privateKey, done))).toEqual([null, "hasinanotherpack"]);
});
