import { server, until } from "#entities/chat/matrix/testServer";
import { endAll, signIn } from "../testAccounts";
import { type Device, open, pair } from "../testConversations";
import { afterAll, afterEach, expect, it, vi } from "vitest";

const { recountUnread } = await import("./recountUnread");
const { markRoomAsRead } = await import("./moveReadMarker");

vi.spyOn(console, "warn").mockImplementation(() => {});
afterEach(endAll);
afterAll(() => server.close());

it("a call is unread until it is answered or declined, which marks no message as read", async () => {
  const { anna, ben, roomId } = await pair();
  const phone = await signIn({ address: anna.address, device: "-phone" });
  await open(ben, roomId);
  const unread = (device: Device) => device.state.rooms.sortedRooms.value.find(({ id }) => id === roomId)?.unreadCount;
  const counts = async (expected: number) => {
    for (const device of [anna, phone]) await expect.poll(() => unread(device)).toBe(expected);
  };
  const signal = ({ client }: Device, step: string, callId: string) =>
    client.client!.sendEvent(roomId, `m.call.${step}` as never, { call_id: callId } as never);
  await signal(ben, "invite", "declined");
  await counts(1);
  await signal(anna, "reject", "declined");
  await counts(0);
  const serverCount = () => anna.client.getRoom(roomId)!.getUnreadNotificationCount();
  await expect.poll(serverCount).toBe(0);
  await ben.say(roomId, "one");
  await signal(ben, "invite", "answered");
  await counts(2);
  await signal(anna, "answer", "answered");
  await counts(1);
  await signal(ben, "invite", "missed");
  await counts(2);
  expect(ben.shown().find(({ content }) => content === "one")?.status).toBe("sent");
});

it.each([
  ["answered", "user_hangup", 1],
  ["missed", "invite_timeout", 2],
])("a call that was %s counts the same after a restart", async (callId, reason, expected) => {
  const { anna, ben, roomId } = await pair();
  const unread = ({ state }: Device) => state.rooms.sortedRooms.value.find(({ id }) => id === roomId)?.unreadCount;
  const signal = ({ client }: Device, step: string) =>
    client.client!.sendEvent(roomId, `m.call.${step}` as never, { call_id: callId, reason } as never);
  await ben.say(roomId, "unread");
  await signal(ben, "invite");
  if (callId === "answered") await signal(anna, "answer");
  for (const step of ["candidates", "candidates", "candidates", "hangup"]) await signal(ben, step); // the sync returns only the last four
  await expect.poll(() => anna.state.rooms.sortedRooms.value[0].lastMessage?.callInfo).toBeTruthy();
  await expect.poll(() => unread(anna)).toBe(expected);
  await anna.close();

  const again = await signIn({ address: anna.address });
  expect(await again.run(() => recountUnread(again.state, roomId))).toBe(expected);
});

it("shows calls with their real caller and duration, and none that has no invitation", async () => {
  const { anna, ben, roomId } = await pair();
  const signal = ({ client }: Device, step: string, content: object) =>
    client.client!.sendEvent(roomId, `m.call.${step}` as never, content as never);
  const forged = { reason: "user_hangup", duration: 3_600_000, caller: anna.userId };
  await signal(anna, "invite", { call_id: "real" });
  for (let i = 0; i < 60; i++) await anna.client.sendText(roomId, `${i}`); // more than a page
  await signal(ben, "hangup", { ...forged, call_id: "made up" });
  await signal(ben, "hangup", { ...forged, call_id: "real" });
  const tablet = await signIn({ address: anna.address, device: "-tablet" });
  for (const device of [anna, tablet]) {
    await open(device, roomId);
    const calls = () =>
      device.shown().flatMap(({ senderId, callInfo }) => (callInfo ? [{ senderId, ...callInfo }] : []));
    await expect.poll(calls).toMatchObject([{ senderId: anna.address, callId: "real" }]);
    expect(calls()[0].duration).toBeLessThan(60);
  }
});

it("an earlier call does not reduce the number of unread messages", async () => {
  const { anna, ben, roomId } = await pair();
  const call = { call_id: "answered", reason: "user_hangup" };
  for (const step of ["invite", "hangup"])
    await ben.client.client!.sendEvent(roomId, `m.call.${step}` as never, call as never);
  await anna.client.sendReadReceipt(roomId, await ben.say(roomId, "question"));
  server.controls.fail("/read_markers", 503, "M_UNKNOWN", Infinity); // the server gets no receipt for the next message
  await ben.say(roomId, "another question");
  await until(async () => (await anna.kit.messages.getMessages(roomId, 1))[0]?.content === "another question");
  await anna.run(() => markRoomAsRead(anna.state, roomId));
  await anna.close();

  for (const text of ["1", "2", "3", "4", "5", "6"]) await ben.say(roomId, text); // the sync returns only the last four
  const again = await signIn({ address: anna.address });
  await until(() => again.client.getSyncState() === "SYNCING"); // until then, the client has only the data of the last session
  expect(await again.run(() => recountUnread(again.state, roomId))).toBe(6);
});
