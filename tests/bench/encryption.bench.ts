import { aessiv } from "@noble/ciphers/aes.js";
import { randomBytes } from "@noble/ciphers/utils.js";
import { it } from "vitest";
import { eventOf, TestRoom } from "#entities/chat/crypto/testParties";
import { sleep } from "#shared/lib/async/timeout";
import { longestTask, medianTime, withinBound } from "./measure";

const COUNT = 1000;
const text = "A text of common length, as people write them to each other all day long.";

it("decrypting messages of a direct chat whose keys are known", async (context) => {
  const room = new TestRoom(true);
  const [sender, reader] = [await room.join("aa"), await room.join("bb")];
  await reader.hcrypto.prepare("bench");
  const content = await sender.room.encryptEvent(text);
  const decrypt = (events: ReturnType<typeof eventOf>[]) =>
    Promise.all(events.map((event) => reader.room.decryptEvent(event)));
  const received = () => Array.from({ length: COUNT }, () => eventOf("aa", content));
  await decrypt(received());

  // the bound is the time that the AES-SIV of @noble/ciphers takes for as many messages
  const key = randomBytes(32);
  const strings = Array.from({ length: 32 }, () => new Uint8Array());
  const encrypted = aessiv(key, ...strings).encrypt(new TextEncoder().encode(text));
  const bound = await medianTime(() => {
    for (let i = 0; i < COUNT; i++) aessiv(key, ...strings).decrypt(encrypted);
  });
  withinBound(context, `decrypting ${COUNT} messages`, await medianTime(() => decrypt(received())), bound);
  const oneByOne = async () => {
    for (const event of received()) await reader.room.decryptEvent(event);
  };
  withinBound(context, `decrypting ${COUNT} messages one by one`, await medianTime(oneByOne), bound);
  const longContent = await sender.room.encryptEvent(text.repeat(30));
  const longTexts = Array.from({ length: COUNT }, () => eventOf("aa", longContent));
  const decryptAndStore = () => Promise.all([decrypt(longTexts), sleep(1000)]);
  withinBound(
    context,
    "longest task on the page while decrypting long messages",
    await longestTask(decryptAndStore),
    50,
  );
});
