import "fake-indexeddb/auto";
import { alice, boris, openPlatform } from "#entities/platform/testPlatform";
import { afterAll, expect, it, vi } from "vitest";
import { ChatDatabase } from "#entities/chat/db/index";
import { KnownKeys } from "#entities/chat/kit/index";
import { hexEncodeName } from "#shared/lib/hexName";
import { loadMemberKeys, memberKeysOfEachProxy } from "./memberKeys";

const platform = await openPlatform();
afterAll(() => platform.close());

const ids = [alice, boris].map(({ address }) => hexEncodeName(address));

/** As on a page that has just been opened. */
async function keysInUse(): Promise<string[][]> {
  const db = new ChatDatabase("POwner");
  const users = await new KnownKeys(db, memberKeysOfEachProxy).settle(await loadMemberKeys(ids, { forceUpdate: true }));
  db.close();
  return users.map(({ keys }) => keys);
}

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
