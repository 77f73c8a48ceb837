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

export const sees = (device: Device, expected: string[]) => expect.poll(() => texts(device)).toEqual(expected);

export const texts = (device: Device) =>
  device
    .shown()
    .filter(({ type }) => type === "text")
    .map(({ content }) => content);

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
  let count = 0;
  const say = async (n: number) => {
    const sent = Array.from({ length: n }, () => `text ${++count}`);
    for (const text of sent) {
      await ben.client.sendText(roomId, text);
      await new Promise((resolve) => setTimeout(resolve, 2)); // texts sent in the same millisecond have no order
    }
    return sent;
  };
  return { anna, ben, roomId, say };
}

export async function pair() {
  const [anna, ben] = [await signIn(), await signIn()];
  const roomId = (await anna.run(() => findOrCreateDirectRoom(anna.client, ben.address)))!;
  await ben.run(() => findOrCreateDirectRoom(ben.client, anna.address));
  await until(() => anna.client.getRoom(roomId)?.getJoinedMemberCount() === 2);
  return { anna, ben, roomId };
}

export const write = async ({ run, kit, address: senderId }: Device, roomId: string, content: string) =>
  (
    await run(() => kit.send({ message: { roomId, senderId, content }, type: "send_message", payload: { content } }))
  )[0];
