import { beforeAll, expect, test, vi } from "vitest";
import type { Platform } from "../platform";
import { Cryptography } from "./index";
import type { RsaKeys } from "./rsa";

const user = { private: { value: new Uint8Array(32).fill(7) }, data: { id: 1 }, isState: (done: any) => done(true) };
const ciphers = new Cryptography({ app: { user } } as unknown as Platform);
const { aeswc, rsa, random } = ciphers.api;
const answerOf = <T>(call: (done: (answer: T) => void) => void) => new Promise<T>(call);

let keys: RsaKeys;
beforeAll(async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  keys = (await answerOf(rsa.createKeys))!; // takes a second or more
});

test("a text is decrypted, a damaged one gives an empty text", async () => {
  const encrypted = await answerOf<string>((done) => aeswc.encryption("Привет", "key", null, done));
  expect(await answerOf((done) => aeswc.decryption(encrypted, "key", null, done))).toBe("Привет");
  expect(await answerOf((done) => aeswc.decryption(encrypted.slice(2), "key", null, done))).toBe("");
});

test("an empty text is encrypted as a whole block of 16 bytes", async () => {
  expect(await answerOf<string>((done) => aeswc.encryption("", "key", null, done))).toHaveLength(32);
});

test("random keys have 256 bits, or as many as requested", () => {
  expect([random.crypto().length * 4, random.crypto(null, 128).length * 4]).toEqual([256, 128]);
});

test("the private key of a pair is encrypted and decrypted with the user's own key", async () => {
  const missing = await answerOf(ciphers.prepare);
  expect(missing).toBe(false); // nothing: the user's key is ready
  const pair = { private: "secret", privateEncrypted: "" };
  await answerOf((done) => aeswc.cryptoPair(pair, done));
  const { privateEncrypted } = pair;
  const decrypted = await answerOf((done) => aeswc.uncryptoPair({ privateEncrypted }, done));
  expect(decrypted).toMatchObject({ private: "secret" });
});

test("each recipient decrypts a message with their own key, which may be given as text", async () => {
  const { encryption, decryption } = ciphers.messages;
  const texts = (await answerOf<any>((done) => rsa.exportKeys(keys, done)))!;
  const recipients = [
    { key: texts.public, user: "a" },
    { key: keys.publicKey, user: "b" },
  ];
  const encrypted = (await answerOf<any>((done) => encryption(recipients, "Hi", done)))!;
  expect(encrypted.keys.map(({ user }: any) => user)).toEqual(["a", "b"]);
  for (const { key } of encrypted.keys) {
    expect(key).toHaveLength(684); // 4096 bits in Base64
    expect(await answerOf((done) => decryption(texts.private, key, encrypted.message, done))).toBe("Hi");
  }
});

test("chat messages need a key pair, are encrypted for the sender, too, and contain a marker", async () => {
  const { chat, encryption } = ciphers.messages;
  expect(await answerOf((done) => chat.encryption([], "Hi", done))).toBeUndefined();

  ciphers.currentRsaKeys = keys;
  const texts = { a: "Hi", b: "", c: "you" };
  const [encrypted, sharedKeys] = await new Promise<any[]>((done) =>
    chat.encryptions([], texts, (...answer) => done(answer)),
  );
  expect(sharedKeys).toMatchObject([{ user: 1 }]); // the sender
  expect(encrypted.b).toBe(""); // an empty text stays empty
  expect(await answerOf((done) => chat.decryptions(sharedKeys[0].key, encrypted, done))).toEqual(texts);

  const longText = "Longer than the marker";
  const sender = { key: keys.publicKey, user: 1 };
  const withoutMarker = (await answerOf<any>((done) => encryption([sender], longText, done)))!;
  expect(await answerOf((done) => chat.decryption(withoutMarker.keys[0].key, withoutMarker.message, done))).toBe("");
});
