import { aessiv } from "@noble/ciphers/aes.js";
import { hexToBytes, randomBytes } from "@noble/ciphers/utils.js";
import { expect, it } from "vitest";
import { AesSiv } from "./aesSiv";

const emptyStrings = (count: number) => Array.from({ length: count }, () => new Uint8Array());

// RFC 5297 has no example without an associated string. So its first example tests the library, which is the reference.
it("uses a reference that follows RFC 5297", () => {
  const key = hexToBytes("fffefdfcfbfaf9f8f7f6f5f4f3f2f1f0f0f1f2f3f4f5f6f7f8f9fafbfcfdfeff");
  const associated = hexToBytes("101112131415161718191a1b1c1d1e1f2021222324252627");
  const encrypted = aessiv(key, associated).encrypt(hexToBytes("112233445566778899aabbccddee"));
  expect(encrypted).toEqual(hexToBytes("85632d07c6e8f37f950acd320a2ecc9340c02b9690c4dc04daef7f6afe5c"));
});

it.each([0, 1, 15, 16, 17, 200])("encrypts %i bytes as the reference does", (length) => {
  const key = randomBytes(32);
  const text = randomBytes(length);
  const siv = new AesSiv(key);
  for (const count of [32, 16, 0]) {
    const encrypted = siv.encrypt(text, count);
    expect(encrypted).toEqual(aessiv(key, ...emptyStrings(count)).encrypt(text));
    expect(siv.decrypt(encrypted, count)).toEqual(text);
  }
});

it("rejects changed or truncated data, and a wrong number of strings", () => {
  const siv = new AesSiv(randomBytes(32));
  const encrypted = siv.encrypt(randomBytes(20), 32);
  const changed = encrypted.slice();
  changed[20] ^= 1;
  expect(() => siv.decrypt(changed, 32)).toThrow("AES-SIV: ciphertext verification failure!");
  expect(() => siv.decrypt(encrypted, 16)).toThrow("AES-SIV: ciphertext verification failure!");
  expect(() => siv.decrypt(encrypted.subarray(0, 15), 32)).toThrow("AES-SIV: ciphertext is truncated");
  expect(() => siv.decrypt(encrypted, 127)).toThrow("AES-SIV: too many");
});
