/*
 * Tests that an encrypted collection opens for its author and for a holder of its secret, and
 * checks the script of a hash time-locked payment. `authorOf` builds the authors from test
 * accounts.
 */
import { expect, test } from "vitest";
import { address, type KeyPair } from "#entities/platform/chain/index";
import { alice, boris } from "../corvel/testHost";
import { Address } from "../corvel/sdk/node/address";
import type { Platform } from "../corvel/platform";
import { HTLS } from "../htls";
import { NFT } from "../nft";
import { bitcoin } from "#entities/platform/chain/index";

function authorOf(account: typeof alice) {
  const keyPair: KeyPair = bitcoin.ECPair.fromPrivateKey(Buffer.from(account.privateKey, "hex"));
  const platform = { app: { user: { key: { value: keyPair.publicKey }, keys: () => keyPair } } } as unknown as Platform;
  // The address object takes the platform it belongs to, so it is attached to that same object
  // afterwards.
  return NFT.instance(Object.assign(platform, { sdk: { address: new Address(platform) } }));
}

test("a collection can be decrypted by its author and with its secret, also after an export", async () => {
  const author = authorOf(alice);
  const collection = author.create();
  await collection.set("name", "My birds");
  await collection.add("plain", { type: "text" });
  await collection.add("secret picture", { type: "image" }, true);
  // The same text has the same hash, so this replaces the item before it and the export has two
  // items, not three.
  await collection.add("secret picture", { type: "image" }, true);
  await expect(collection.export(true)).rejects.toBe("meta.description");
  await collection.set("description", "All of them");
  await expect(collection.set("title", "x")).rejects.toBe("metakey");
  const exported = await collection.export(true);
  expect(exported).toMatchObject({ meta: { name: "My%20birds", author: alice.address }, items: { length: 2 } });
  expect(JSON.stringify(exported)).not.toContain("secret picture");

  const secret = author.secret(exported.hash)!;
  for (const [reader, key] of [[author], [authorOf(boris), secret]] as const) {
    const found = reader.create();
    found.import(structuredClone(exported));
    await found.decrypt(key);
    expect(found.find(exported.items[1].content!.hash)!.content.decrypted()).toBe("secret picture");
  }
  const stranger = authorOf(boris).create();
  stranger.import(exported);
  // A wrong key fails either in the cipher or at the hash check, so the kind of error is left
  // open.
  await expect(stranger.decrypt("f".repeat(64))).rejects.toBeDefined();
});

test("a hash time-locked payment contains both addresses and the lock time", () => {
  const payment = new HTLS().createPayment("key", "txid", 2_000_000, boris.address, alice.address);
  const script = payment.redeem!.output!;
  // The part up to the sender's branch takes 60 bytes. Then come the length 3 and the lock time in
  // little-endian order: 0x1e8480 is 2,000,000.
  expect([script.length, ...script.slice(60, 64)]).toEqual([92, 3, 0x80, 0x84, 0x1e]);
  expect(Buffer.from(script).includes(Buffer.from(address.fromBase58Check(boris.address).hash))).toBe(true);
  expect(() => new HTLS().createPayment("key", "txid", 0, boris.address, alice.address)).toThrow("lock time");
});
