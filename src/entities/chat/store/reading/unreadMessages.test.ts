import { server, until } from "#entities/chat/matrix/testServer";
import { endAll, signIn } from "../testAccounts";
import { group, open, sees, texts } from "../testConversations";
import { afterAll, afterEach, expect, it, vi } from "vitest";
import type { NotificationCountType } from "matrix-js-sdk";

const { loadAllMessages, loadRoomMessages } = await import("../conversation/loadHistory");
const { setActiveRoom } = await import("../conversation/openRoom");
const { advanceInboundWatermark, markRoomAsRead } = await import("./moveReadMarker");
const { findFirstUnread } = await import("./unreadMessages");
const { wasSkippedBySync, recountUnread } = await import("./recountUnread");
const { findOrCreateDirectRoom } = await import("#entities/chat/contacts/directRoom");
const { RoomRepository } = await import("#entities/chat/db/roomRepository");

vi.spyOn(console, "warn").mockImplementation(() => {});
afterEach(endAll);
afterAll(() => server.close());

it("finds the first of many unread messages before the others are loaded", async () => {
  const { anna, ben, roomId, say } = await group();
  const read = await say(3);
  await open(anna, roomId);
  await sees(anna, read);
  await anna.run(() => markRoomAsRead(anna.state, roomId));
  await endAll();
  const writer = await signIn({ address: ben.address });
  for (let n = 1; n <= 300; n++) await writer.client.sendText(roomId, `new ${n}`);
  const again = await signIn({ address: anna.address });
  await until(() => again.state.rooms.storedRoomMap.value.get(roomId)?.unreadCount === 300);
  const firstUnread = () => again.run(() => findFirstUnread(again.state, roomId));
  await again.run(async () => {
    setActiveRoom(again.state, roomId);
    const onFirstUnread = () => server.controls.fail("/messages", 502, "M_UNKNOWN", Infinity);
    await loadRoomMessages(again.state, roomId, { onFirstUnread });
  });
  const first = await firstUnread();
  expect(first).toMatchObject({ count: undefined });
  expect(await again.run(() => again.timeline.showAround(first!.id))).toBe("shown");
  expect(texts(again).slice(0, 4)).toEqual([...read, "new 1"]);
  server.controls.clearFaults();
  await until(async () => (await firstUnread())?.count === 300);
});

it("finds the first unread message on a device that has never opened the room", async () => {
  const { anna, roomId, say } = await group();
  await say(3);
  await open(anna, roomId);
  await anna.run(() => markRoomAsRead(anna.state, roomId));
  const [first] = await say(8);
  const phone = await signIn({ address: anna.address, device: "-phone" });
  await until(() => phone.state.rooms.storedRoomMap.value.get(roomId)?.unreadCount === 8);
  await open(phone, roomId);
  const { id } = (await phone.run(() => findFirstUnread(phone.state, roomId))) ?? {};
  expect((await phone.kit.messages.getById(id ?? ""))?.content).toBe(first);
});

it("without a receipt, the first answer to the user's own message is the first unread one", async () => {
  const { anna, roomId, say } = await group();
  await anna.client.sendText(roomId, "Hello");
  const [first] = await say(3);
  await until(() => anna.state.rooms.storedRoomMap.value.get(roomId)?.unreadCount === 3);
  await open(anna, roomId);
  const { id } = (await anna.run(() => findFirstUnread(anna.state, roomId))) ?? {};
  expect((await anna.kit.messages.getById(id ?? ""))?.content).toBe(first);
});

it("a message from before an invitation was accepted counts as unread until it is read", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  const roomId = (await ben.run(() => findOrCreateDirectRoom(ben.client, anna.address)))!;
  await ben.client.sendText(roomId, "Two cups, please");
  await until(() => anna.client.getRoom(roomId)?.getMyMembership() === "invite");
  await anna.client.joinRoom(roomId);
  const unread = () => anna.state.rooms.storedRoomMap.value.get(roomId);
  await until(() => unread()?.membership === "join" && unread()?.unreadCount === 1);
  await open(anna, roomId);
  await anna.run(() => markRoomAsRead(anna.state, roomId));
  await until(() => unread()?.unreadCount === 0);
});

it("only messages since joining a group are unread, also after a change of the user's name", async () => {
  const { roomId, say } = await group();
  await say(2);
  const cara = await signIn();
  await cara.client.joinRoom(roomId);
  const unread = () => cara.state.rooms.storedRoomMap.value.get(roomId)?.unreadCount;
  await say(1);
  await until(() => unread() === 1);
  await cara.client.setDisplayName("Cara");
  await until(() => cara.client.getRoom(roomId)!.getMember(cara.userId)!.rawDisplayName === "Cara");
  await say(1);
  await until(() => unread() !== 1);
  expect(unread()).toBe(2);
});

it("ignores deleted messages that the server still counts", async () => {
  const { anna, ben, roomId, say } = await group();
  await say(1);
  await open(anna, roomId);
  await anna.run(() => markRoomAsRead(anna.state, roomId));
  await anna.close();
  for (let n = 0; n < 8; n++) await ben.client.sendText(roomId, "new"); // the sync returns only the last four
  const again = await signIn({ address: anna.address });
  const unread = () => again.state.rooms.storedRoomMap.value.get(roomId)?.unreadCount;
  await until(() => unread() === 8);
  again.client.getRoom(roomId)!.setUnreadNotificationCount("total" as NotificationCountType.Total, 10);
  await again.run(() => loadRoomMessages(again.state, roomId)); // as for rooms that are visible in the list
  expect(await again.run(() => recountUnread(again.state, roomId))).toBe(8);
});

it("marks messages as read in a chat that arrived while the disk was full", async () => {
  const { anna, roomId, say } = await group();
  const said = await say(3);
  const storing = vi.spyOn(RoomRepository.prototype, "bulkSyncRooms").mockRejectedValue(new Error("disk full"));
  const phone = await signIn({ address: anna.address, device: "-phone" });
  const unread = () => phone.state.rooms.storedRoomMap.value.get(roomId)?.unreadCount;
  expect(unread()).toBe(3);
  await open(phone, roomId);
  await sees(phone, said);
  await phone.run(() => advanceInboundWatermark(phone.state, roomId, phone.shown().at(-1)!.timestamp));
  await until(() => unread() === 0);
  storing.mockRestore();
});

it("recognises a late push notification for a message that the sync has skipped", async () => {
  const { anna, ben, roomId, say } = await group();
  await anna.close();
  const early = await ben.client.sendText(roomId, "early");
  await say(5); // the sync returns only the last four
  const again = await signIn({ address: anna.address });
  await until(() => again.run(() => wasSkippedBySync(again.state, roomId, early)));
});

it("finds no first unread message while others may be missing before it", async () => {
  const { anna, roomId, say } = await group();
  await say(1);
  await open(anna, roomId);
  await anna.run(() => markRoomAsRead(anna.state, roomId));
  anna.run(() => setActiveRoom(anna.state, null));
  await say(1);
  const firstUnread = () => anna.run(() => findFirstUnread(anna.state, roomId));
  await until(async () => !!(await firstUnread()));
  const { lastReadInboundTs } = (await anna.kit.rooms.getRoom(roomId))!;
  // as after a start, if the last page was closed right after events had arrived
  anna.kit.history.compareAgain(roomId);
  await anna.kit.rooms.updateRoom(roomId, { joinedUpTo: lastReadInboundTs });
  expect(await firstUnread()).toBeUndefined();
});

it("loads a screenful of messages after the first unread one, also across a gap", async () => {
  const { anna, roomId, say } = await group();
  await say(3);
  await open(anna, roomId);
  await anna.run(() => markRoomAsRead(anna.state, roomId));
  anna.run(() => setActiveRoom(anna.state, null));
  const newest = async () => (await anna.kit.messages.getMessages(roomId, 1))[0].content;
  const [first] = await say(1);
  await until(async () => (await newest()) === first);
  server.controls.delay("/sync", 500, 2);
  const burst = await say(60);
  await until(async () => (await newest()) === burst.at(-1));

  await anna.run(async () => {
    setActiveRoom(anna.state, roomId);
    await new Promise<void>((onFirstUnread) =>
      loadRoomMessages(anna.state, roomId, { onFirstUnread }).then(onFirstUnread),
    );
    await anna.timeline.showAround((await findFirstUnread(anna.state, roomId))!.id);
  });
  expect(texts(anna)).toEqual(expect.arrayContaining([first, ...burst.slice(0, 19)]));
});

it("the history is complete up to a gap, or counts as complete if the server keeps refusing to fill it", async () => {
  const { anna, ben, roomId, say } = await group();
  const read = await say(3);
  await open(anna, roomId);
  await sees(anna, read);
  await anna.run(() => markRoomAsRead(anna.state, roomId));
  await endAll();
  const writer = await signIn({ address: ben.address });
  for (let n = 1; n <= 40; n++) await writer.client.sendText(roomId, `new ${n}`);

  const again = await signIn({ address: anna.address });
  const newest = async () => (await again.kit.messages.getMessages(roomId, 1))[0];
  await until(async () => (await newest()).content === "new 40");
  server.controls.fail("/messages", 502, "M_UNKNOWN", Infinity);
  again.run(() => setActiveRoom(again.state, roomId));
  await again.run(() => loadRoomMessages(again.state, roomId));
  const { lastReadInboundTs } = (await again.kit.rooms.getRoom(roomId))!;
  await expect.poll(() => again.timeline.completeUntil).toBe(lastReadInboundTs);

  const { historyRefusedSince } = again.state.conversation;
  historyRefusedSince.set(roomId, historyRefusedSince.get(roomId)! - 60_000);
  await expect.poll(() => again.timeline.completeUntil).toBe(Infinity);
  vi.spyOn(again.client, "isUpToDate").mockReturnValue(false); // a broken connection is no refusal
  await expect.poll(() => again.timeline.completeUntil).toBe(lastReadInboundTs);
});

it("the history is complete although the newest message is an own one that was not sent", async () => {
  const { anna, roomId, say } = await group();
  const read = await say(3);
  await open(anna, roomId);
  await sees(anna, read);
  await anna.run(() => markRoomAsRead(anna.state, roomId));
  const unsent = { roomId, senderId: anna.address, content: "unsent", type: "text", clientId: "unsent" } as const;
  const row = anna.kit.eventWriter.toLocalMessage({ ...unsent, eventId: "", timestamp: Date.now() + 5000 });
  await anna.kit.db.messages.add({ ...row, eventId: null, status: "failed" });
  await anna.close();
  await say(1);
  const again = await signIn({ address: anna.address });
  await open(again, roomId);
  await expect.poll(() => again.timeline.completeUntil).toBe(Infinity);
  expect((await again.kit.rooms.getRoom(roomId))?.joinedUpTo).toBeUndefined();
});

it("counts all messages with the same time, even if the client has only the last ones", async () => {
  const { anna, ben, roomId, say } = await group();
  const read = await say(3);
  await open(anna, roomId);
  await sees(anna, read);
  await anna.run(() => markRoomAsRead(anna.state, roomId));
  await endAll();
  const writer = await signIn({ address: ben.address });
  const clock = vi.spyOn(Date, "now").mockReturnValue(Date.now());
  for (let n = 1; n <= 9; n++) await writer.client.sendText(roomId, `new ${n}`);
  clock.mockRestore();

  const again = await signIn({ address: anna.address });
  await open(again, roomId);
  await again.run(() => loadAllMessages(again.state, roomId, new AbortController().signal));
  expect(await again.run(() => recountUnread(again.state, roomId))).toBe(9);
});

it.each([
  ["slow", () => server.controls.delay("/sync", 3000, 1)],
  ["failing", () => ["/sync", "/messages"].forEach((path) => server.controls.fail(path, 502, "M_UNKNOWN", Infinity))],
])("misses no messages when the client's saved state is outdated and the server is %s", async (state, disturb) => {
  const { anna, ben, roomId, say } = await group();
  const read = await say(3);
  await open(anna, roomId);
  await sees(anna, read);
  await anna.run(() => markRoomAsRead(anna.state, roomId));
  await anna.client.client!.store.save(true);
  anna.client.client!.stopClient();
  const missed = await say(3);
  const last = { roomId, senderId: ben.address, content: "last", type: "text" } as const;
  const eventId = await ben.client.sendText(roomId, last.content);
  anna.kit.history.compareAgain();
  await anna.kit.eventWriter.writeMessage({ ...last, eventId, timestamp: Date.now() });
  await anna.close();
  disturb();
  const again = await signIn({ address: anna.address });
  if (state === "failing") await until(() => !again.client.isStarting());
  void open(again, roomId);
  await sees(again, [...read, "last"]);
  expect(again.timeline.completeUntil).toBe(again.shown().find(({ content }) => content === read[2])!.timestamp);
  if (state === "failing") server.controls.clearFaults();
  else server.controls.fail("/messages", 502, "M_UNKNOWN", Infinity); // the first sync has all missed messages
  await sees(again, [...read, ...missed, "last"]);
  server.controls.clearFaults();
  await expect.poll(() => again.timeline.completeUntil).toBe(Infinity);
});
