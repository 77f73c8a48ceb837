import "fake-indexeddb/auto";
import { alice, boris, openPlatform } from "#entities/platform/testPlatform";
import { afterAll, expect, it, vi } from "vitest";
import { hexEncodeName } from "#shared/lib/hexName";
import { loadMemberKeys } from "./memberKeys";

const platform = await openPlatform();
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
