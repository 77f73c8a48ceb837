/** For tests: conversations between accounts of `testAccounts`, and the texts that they show. */
import { until } from "#entities/chat/matrix/testServer";
import { signIn } from "./testAccounts";
import { expect } from "vitest";

const { hexEncodeName } = await import("#entities/platform/hexName");
const { loadRoomMessages } = await import("./conversation/loadHistory");
const { setActiveRoom } = await import("./conversation/openRoom");
const { ensureRoomCrypto } = await import("./ensureRoomCrypto");
const { findOrCreateDirectRoom } = await import("#entities/chat/contacts/directRoom");

export type Device = Awaited<ReturnType<typeof signIn>>;

/** Opens a conversation at its newest messages. */
export const open = (device: Device, roomId: string) =>
  device.run(async () => {
    setActiveRoom(device.state, roomId);
    await loadRoomMessages(device.state, roomId);
  });

/** Scrolls up or down to the end, and returns all texts that were shown. */
export async function readAll(device: Device, way: "Older" | "Newer"): Promise<string[]> {
  const read = texts(device);
  while (device.timeline[`has${way}`]) {
    await device.run(() => device.timeline[`load${way}`]());
    const shown = texts(device);
    // on a slow machine, the newest messages and much older ones may be shown before those between them
    for (let i = shown.length - 1; i >= 0; i--) {
      const next = i + 1 < shown.length ? read.indexOf(shown[i + 1]) : read.length;
      if (!read.includes(shown[i])) read.splice(next, 0, shown[i]);
    }
    expect(device.shown().length).toBeLessThanOrEqual(300);
  }
  return read;
}

/** Waits until the open conversation shows exactly these texts. */
export const sees = (device: Device, expected: string[]) => expect.poll(() => texts(device)).toEqual(expected);

/** The texts that the open conversation shows. */
export const texts = (device: Device) =>
  device
    .shown()
    .filter(({ type }) => type === "text")
    .map(({ content }) => content);

/** Replaces a text that was sent, as the outbox does. */
export async function edit(device: Device, roomId: string, eventId: string, text: string): Promise<void> {
  const encrypted = await device.run(async () => (await ensureRoomCrypto(device.state, roomId))!.encryptEvent(text));
  const relation = { "m.new_content": encrypted, "m.relates_to": { rel_type: "m.replace", event_id: eventId } };
  await device.client.sendEncryptedText(roomId, { ...encrypted, ...relation });
}

/** Deletes the data of the Matrix library. In these tests the devices of an account share it, unlike real ones. */
export const forgetClient = ({ address }: Device) =>
  new Promise((resolve) => {
    indexedDB.deleteDatabase(`matrix-js-sdk:v7:${hexEncodeName(address)}`).onsuccess = resolve;
  });

/** A group of two people who send unencrypted texts. */
export async function group() {
  const [anna, ben] = [await signIn(), await signIn()];
  const { room_id: roomId } = await ben.client.createRoom({
    name: "Garden",
    invite: [anna.userId],
    initial_state: [{ type: "m.room.join_rules", state_key: "", content: { join_rule: "public" } }],
  });
  await anna.client.joinRoom(roomId);
  let total = 0;
  /** Ben sends so many texts, "text 1" and so on. */
  const say = async (count: number) => {
    const sent = Array.from({ length: count }, () => `text ${++total}`);
    for (const text of sent) {
      await ben.client.sendText(roomId, text);
      await new Promise((resolve) => setTimeout(resolve, 2)); // texts sent in the same millisecond have no order
    }
    return sent;
  };
  return { anna, ben, roomId, say };
}

/** A conversation of two people who send encrypted texts. */
export async function pair() {
  const [anna, ben] = [await signIn(), await signIn()];
  const roomId = (await anna.run(() => findOrCreateDirectRoom(anna.client, ben.address)))!;
  await ben.run(() => findOrCreateDirectRoom(ben.client, anna.address));
  for (const { client } of [anna, ben]) await until(() => client.getRoom(roomId)?.getJoinedMemberCount() === 2);
  return { anna, ben, roomId };
}

/** Writes a text in the composer's place: it is stored, and the outbox sends it. */
export const write = async ({ run, kit, address: senderId }: Device, roomId: string, content: string) =>
  (
    await run(() => kit.send({ message: { roomId, senderId, content }, type: "send_message", payload: { content } }))
  )[0];
