import { secp256k1 } from "@noble/curves/secp256k1.js";
import { sha256 } from "@noble/hashes/sha2.js";
import { hexToBytes, utf8ToBytes } from "@noble/hashes/utils.js";
import { expect, test } from "vitest";
import { bitcoin } from "#entities/platform/chain/index";
import { hexEncodeName } from "./hexName";
import { onAccountChange } from "./accountChange";
import { legacyAppConfig, LegacyInstanceBridge } from "./legacyApp";
import { legacy } from "./legacy";

test("signs requests while a user is signed in, and reports changes of the account", () => {
  legacy.bitcoin = bitcoin;
  const { user } = legacyAppConfig;
  const changes: (string | null)[] = [];
  onAccountChange((address) => changes.push(address));
  expect(user.signature).toBeUndefined();

  LegacyInstanceBridge.setUserAddress("P1");
  LegacyInstanceBridge.setUserAddress("P1");
  LegacyInstanceBridge.setUserGetKeyPairFc(() => bitcoin.ECPair.fromPrivateKey(new Uint8Array(32).fill(7)));
  const { nonce, signature, pubkey, address, v } = user.signature!();
  expect(nonce).toMatch(new RegExp(`^date=[-\\dT:.]+Z,exp=360,s=${hexEncodeName("halvoraproxy")}$`));
  const digest = sha256(utf8ToBytes(nonce));
  expect(secp256k1.verify(hexToBytes(signature), digest, hexToBytes(pubkey), { prehash: false })).toBe(true);
  expect([address, v, user.signature!("other").nonce.endsWith(hexEncodeName("other"))]).toEqual(["P1", 1, true]);

  LegacyInstanceBridge.clearGlobalUser();
  expect([user.address.value, user.keys, user.signature]).toEqual([null, null, undefined]);
  expect(changes).toEqual(["P1", null]);
});
