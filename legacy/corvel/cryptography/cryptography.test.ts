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

test("texts and private keys are decrypted, a damaged text isn't, and even an empty text gives a block", async () => {
  const encrypted = await answerOf<string>((done) => aeswc.encryption("Привет", "key", null, done));
  expect(await answerOf((done) => aeswc.decryption(encrypted, "key", null, done))).toBe("Привет");
  expect(await answerOf((done) => aeswc.decryption(encrypted.slice(2), "key", null, done))).toBe("");
  expect(await answerOf<string>((done) => aeswc.encryption("", "key", null, done))).toHaveLength(32);
  expect([random.crypto().length, random.crypto(null, 128).length]).toEqual([64, 32]);
  expect(await answerOf(ciphers.prepare)).toBe(false);
  const pair = { private: "secret", privateEncrypted: "" };
  await answerOf((done) => aeswc.cryptoPair(pair, done));
  expect(await answerOf((done) => aeswc.uncryptoPair({ privateEncrypted: pair.privateEncrypted }, done))).toMatchObject(
    {
      private: "secret",
    },
  );
});

test("each recipient decrypts a message with their own key, which may be given as text", async () => {
  const texts = (await answerOf<any>((done) => rsa.exportKeys(keys, done)))!;
  const recipients = [
    { key: texts.public, user: "a" },
    { key: keys.publicKey, user: "b" },
  ];
  const encrypted = (await answerOf<any>((done) => ciphers.messages.encryption(recipients, "Hi", done)))!;
  expect(encrypted.keys.map(({ user, key }: any) => [user, key.length])).toEqual([
    ["a", 684],
    ["b", 684],
  ]);
  for (const { key } of encrypted.keys)
    expect(await answerOf((done) => ciphers.messages.decryption(texts.private, key, encrypted.message, done))).toBe(
      "Hi",
    );
});

test("chat messages need a key pair, add the sender to the recipients and contain a marker", async () => {
  const { chat, encryption } = ciphers.messages;
  expect(await answerOf((done) => chat.encryption([], "Hi", done))).toBeUndefined();
  ciphers.currentRsaKeys = keys;
  const [encrypted, shared] = await new Promise<any[]>((done) =>
    chat.encryptions([], { a: "Hi", b: "", c: "you" }, (...answer) => done(answer)),
  );
  expect([encrypted.b, shared.length, shared[0].user]).toEqual(["", 1, 1]);
  expect(await answerOf((done) => chat.decryptions(shared[0].key, encrypted, done))).toEqual({
    a: "Hi",
    b: "",
    c: "you",
  });
  const foreign = (await answerOf<any>((done) => encryption([{ key: keys.publicKey, user: 1 }], "Hi", done)))!;
  expect(await answerOf((done) => chat.decryption(foreign.keys[0].key, foreign.message, done))).toBe("");
});
