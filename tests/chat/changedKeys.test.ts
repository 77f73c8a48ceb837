/** Somebody's keys change while only one of the platform's two proxies answers. */
import { expect, test } from "vitest";
import { accountFromPhrase, newPhrase } from "../../devnet/accounts.ts";
import { startDevnet } from "../../devnet/main.ts";
import { hexEncodeName } from "../../src/shared/lib/hexName.ts";
import { useChromium } from "../chromium";
import { act, directRoom, messageOf, messagesOf, newPerson, signIn, soon } from "./person";

useChromium();

test("what both write waits until the user trusts the one proxy that tells of the new keys", async () => {
  const net = await startDevnet();
  try {
    const { platform } = net.controls;
    const anna = await newPerson(net, "Anna");
    const secret = newPhrase();
    const { address } = accountFromPhrase(secret);
    // the keys of a device that he lost
    const { chatKeys } = accountFromPhrase(newPhrase());
    const profile = { n: "Boris", l: "en", a: "", s: "", i: "", b: "[]", r: "" };
    platform.publish(address, "userInfo", { ...profile, k: chatKeys.join() });
    platform.giveCoins(address, 1);
    platform.mine();
    const boris = { name: "Boris", address, secret };
    const roomId = await directRoom(anna, boris);
    await act(anna, "sendText", roomId, "Hello");
    await messageOf(anna, roomId, "Hello");

    await platform.stopProxy(1);
    const device = { ...boris, ...(await signIn(net, secret)) }; // publishes his keys
    await directRoom(device, anna);
    await act(device, "sendText", roomId, "New phone");
    // as a text does that can't be read, every minute
    const askAnew = async (id: string) =>
      (await (await engine.chat.ensureRoomCrypto(id))!.prepare(true)).withChangedKeys();
    await soon(async () => expect(await anna.page.evaluate(askAnew, roomId)).toHaveLength(1));
    await act(anna, "sendText", roomId, "Is that you?");
    const question = () => anna.page.evaluate((id) => engine.chat.storedRoomMap.get(id)?.changedKeys, roomId);
    await soon(async () => expect(await question()).toBe(hexEncodeName(address)));
    const textsOf = async (person: typeof anna) => (await messagesOf(person, roomId)).map(({ content }) => content);
    expect(await textsOf(device)).not.toContain("Is that you?");
    await anna.page.evaluate((id) => engine.chat.answerChangedKeys(id, true), roomId);
    await messageOf(device, roomId, "Is that you?");
    await soon(async () => expect(await textsOf(anna)).toContain("New phone"));
  } finally {
    await net.close();
  }
});
