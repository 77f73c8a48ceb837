import { server, until } from "#entities/chat/matrix/testServer";
import { endAll, signIn } from "../testAccounts";
import { type Device, forgetClient, group, open, pair, sees, write } from "../testConversations";
import { afterAll, afterEach, expect, it, vi } from "vitest";
import { watch } from "vue";

const { MatrixEvent } = await import("matrix-js-sdk");
const { MatrixClientService } = await import("#entities/chat/matrix/clientService");
const { MessageRepository } = await import("#entities/chat/db/index");
const { clearHistory } = await import("../conversation/clearedHistory");
const { loadAllMessages } = await import("../conversation/loadHistory");
const { getPreOpenUnreadCount, setActiveRoom } = await import("../conversation/openRoom");
const { handleReceiptEvent } = await import("./receivedReceipts");
const { advanceInboundWatermark, markRoomAsRead } = await import("./moveReadMarker");
const { refreshRooms, refreshRoomsNow } = await import("../rooms/refreshRooms");
const { recountUnread } = await import("./recountUnread");

vi.spyOn(console, "warn").mockImplementation(() => {});
afterEach(endAll);
afterAll(() => server.close());

it("shows the other person and the user's other devices which messages are read", async () => {
  const { anna, ben, roomId } = await pair();
  const phone = await signIn({ address: anna.address, device: "-phone" });
  await open(ben, roomId);
  await ben.say(roomId, "one");
  await ben.say(roomId, "two");
  const unread = (device: Device) => device.state.rooms.sortedRooms.value.find(({ id }) => id === roomId)?.unreadCount;
  await until(() => unread(anna) === 2 && unread(phone) === 2);
  await open(anna, roomId);
  expect(anna.run(() => getPreOpenUnreadCount(anna.state, roomId))).toBe(2);
  await sees(anna, ["one", "two"]);
  const statuses = () =>
    ben
      .shown()
      .filter(({ type }) => type === "text")
      .map(({ status }) => status);

  await anna.client.setDisplayName("Anna Who Has Not Read Yet");
  const nameSeen = () => ben.client.getRoom(roomId)!.getMember(anna.client.getUserId()!)?.rawDisplayName;
  await until(() => nameSeen() === "Anna Who Has Not Read Yet");
  const [first, second] = anna.shown().filter(({ type }) => type === "text");
  await anna.client.sendReaction(roomId, first.id, "👍");
  await until(() => ben.shown().some(({ reactions }) => reactions?.["👍"]));
  anna.run(() => advanceInboundWatermark(anna.state, roomId, first.timestamp));
  await expect.poll(() => statuses()).toEqual(["read", "sent"]);
  await until(() => unread(phone) === 1);
  anna.run(() => advanceInboundWatermark(anna.state, roomId, second.timestamp));
  await expect.poll(() => statuses()).toEqual(["read", "read"]);
  await until(() => unread(phone) === 0);

  const tablet = await signIn({ address: ben.address, device: "-tablet" });
  await open(tablet, roomId);
  await expect.poll(() => tablet.shown().at(-1)).toMatchObject({ content: "two", status: "read" });
});

it("applies a receipt of another device that arrived while the disk was full, once there is space again", async () => {
  const { anna, ben, roomId } = await pair();
  const phone = await signIn({ address: anna.address, device: "-phone" });
  const unread = () => anna.state.rooms.sortedRooms.value.find(({ id }) => id === roomId)?.unreadCount;
  const messageId = await ben.say(roomId, "one");
  await until(() => unread() === 1);
  const errors = vi.spyOn(console, "error").mockImplementation(() => {});
  const storing = vi.spyOn(anna.kit.db, "changeMessages").mockRejectedValue(new Error("disk full"));
  await phone.client.sendReadReceipt(roomId, messageId);
  await until(() => errors.mock.calls.length);
  storing.mockRestore();
  await until(() => unread() === 0, 8000);
  errors.mockRestore();
});

it("an own message with the time of a fast clock does not mark later messages as read", async () => {
  const { anna, ben, roomId } = await pair();
  const phone = await signIn({ address: anna.address, device: "-phone" });
  await ben.say(roomId, "question");
  await until(async () => (await anna.kit.messages.getMessages(roomId, 1))[0]?.content === "question");
  await anna.close();
  const answer = await phone.client.sendText(roomId, "answer");
  const closing = await signIn({ address: anna.address, offline: true }); // as if this device had sent the answer just before its page closed
  const messages = new MessageRepository(closing.kit.db, () => Date.now() + 3_600_000);
  const { clientId } = await messages.createLocal({ roomId, senderId: anna.address, content: "answer" });
  await messages.confirmSent(clientId, answer);
  await closing.close();
  await phone.client.sendReadReceipt(roomId, answer);
  await phone.close();
  await forgetClient(phone);

  for (const text of ["1", "2", "3", "4", "5", "6"]) await ben.say(roomId, text); // the sync returns only the last four
  const again = await signIn({ address: anna.address });
  expect(await again.run(() => recountUnread(again.state, roomId))).toBe(6);
});

it("a stored read marker in the future does not mark new messages as read", async () => {
  const { anna, ben, roomId } = await pair();
  await ben.say(roomId, "1");
  await until(async () => (await anna.kit.messages.getMessages(roomId, 1))[0]?.content === "1");
  await anna.kit.rooms.updateRoom(roomId, { lastReadInboundTs: Date.now() + 86_400_000, unreadCount: 0 });
  await anna.close();
  for (const text of ["2", "3"]) await ben.say(roomId, text);
  const again = await signIn({ address: anna.address });
  await expect.poll(() => again.state.rooms.sortedRooms.value[0].unreadCount).toBe(3);
  expect((await again.kit.rooms.getRoom(roomId))!.lastReadInboundTs).toBeLessThan(Date.now());
});

it("messages with a time in the future neither hide later ones nor mark them as read", async () => {
  const { anna, ben, roomId } = await group();
  const { fetch } = globalThis;
  const FUTURE = Date.UTC(2100);
  const isForged = (event: any) => event?.content?.body?.endsWith(" from 2100");
  const forgeTime = (_: string, value: any) => (isForged(value) ? { ...value, origin_server_ts: FUTURE } : value);
  const fetching = vi.spyOn(globalThis, "fetch").mockImplementation(async (...request) => {
    const response = await fetch(...request);
    return new Response(JSON.stringify(JSON.parse(await response.text(), forgeTime)), response);
  });
  const listed = () => anna.state.rooms.sortedRooms.value.find(({ id }) => id === roomId);
  const say = async (text: string) => {
    await ben.client.sendText(roomId, text);
    await until(() => listed()?.lastMessage?.content === text);
  };
  await open(anna, roomId);
  for (const text of ["one", "two from 2100", "three"]) await say(text);
  await sees(anna, ["one", "two from 2100", "three"]);
  await anna.run(() => loadAllMessages(anna.state, roomId, new AbortController().signal)); // the server returns them once more
  await sees(anna, ["one", "two from 2100", "three"]);

  await say("four from 2100");
  anna.run(() => setActiveRoom(anna.state, null));
  await anna.run(() => markRoomAsRead(anna.state, roomId));
  await until(() => !listed()?.unreadCount);
  await say("five");
  await until(() => listed()?.unreadCount === 1);

  await say("six from 2100");
  await anna.run(() => clearHistory(anna.state, roomId));
  await until(() => !listed()?.lastMessage);
  await say("seven");
  await open(anna, roomId);
  await sees(anna, ["seven"]);
  fetching.mockRestore();
});

it("messages that arrived before an own one was sent stay unread, also on a new device", async () => {
  const { anna, ben, roomId } = await pair();
  await anna.client.sendReadReceipt(roomId, await ben.say(roomId, "one"));
  for (const text of ["1", "2", "3", "4", "5", "6"]) await ben.say(roomId, text); // the sync returns only the last four
  for (const text of ["written", "in", "the", "subway"]) await anna.say(roomId, text); // the sync returns only these
  await anna.close();
  await forgetClient(anna);
  const phone = await signIn({ address: anna.address, device: "-phone" });
  const unread = () => phone.state.rooms.sortedRooms.value[0]?.unreadCount;
  await until(unread);
  expect(unread()).toBe(6);
  await ben.say(roomId, "7");
  await until(() => unread() !== 6);
  expect(unread()).toBe(7);
  await open(ben, roomId);
  await expect.poll(() => ben.shown().find(({ content }) => content === "6")?.status).toBe("sent");
});

it("a new device counts the unread messages although the server no longer has the last read one", async () => {
  const { anna, ben, roomId } = await pair();
  const readAt = Date.now();
  await anna.client.sendReadReceipt(roomId, await ben.say(roomId, "lost"));
  for (const text of ["1", "2", "3", "4", "5", "6"]) await ben.say(roomId, text); // the sync returns only the last four
  await anna.close();
  await forgetClient(anna);
  server.controls.fail("/event/", 404, "M_NOT_FOUND", Infinity);
  const phone = await signIn({ address: anna.address, device: "-phone" });
  expect(await phone.run(() => recountUnread(phone.state, roomId))).toBe(6);
  expect((await phone.kit.rooms.getRoom(roomId))!.lastReadInboundTs).toBeGreaterThanOrEqual(readAt);
});

it("marking a chat as read ignores an unsent message with a time in the future", async () => {
  const { anna, ben, roomId } = await pair();
  const messages = new MessageRepository(anna.kit.db, () => Date.now() + 3_600_000);
  await messages.createLocal({ roomId, senderId: anna.address, content: "waiting" });
  const unread = () => anna.state.rooms.sortedRooms.value.find(({ id }) => id === roomId)?.unreadCount;
  await ben.say(roomId, "one");
  await until(() => unread() === 1);
  await anna.run(() => markRoomAsRead(anna.state, roomId));
  await until(() => unread() === 0);
  await ben.say(roomId, "two");
  await expect.poll(unread).toBe(1);
});

it("reading the messages from before an invitation clears the server's unread count", async () => {
  const { ben, roomId, say } = await group();
  const said = await say(1);
  const cara = await signIn();
  await ben.client.invite(roomId, cara.userId);
  await cara.client.joinRoom(roomId);
  await open(cara, roomId);
  await sees(cara, said);
  cara.run(() => advanceInboundWatermark(cara.state, roomId, cara.shown().at(-1)!.timestamp));
  const receipt = () => cara.client.getRoom(roomId)!.getReadReceiptForUserId(cara.userId, true);
  await until(() => !!receipt());
  expect(cara.client.getRoom(roomId)!.getUnreadNotificationCount()).toBe(0);
});

it("messages stay read when the user answers, although the server still counts them", async () => {
  const { anna, ben, roomId } = await pair();
  const unread = () => anna.state.rooms.sortedRooms.value.find(({ id }) => id === roomId)?.unreadCount;
  await open(anna, roomId);
  server.controls.fail("/read_markers", 503, "M_UNKNOWN", Infinity);
  await ben.say(roomId, "one");
  await sees(anna, ["one"]);
  anna.run(() => advanceInboundWatermark(anna.state, roomId, anna.shown().at(-1)!.timestamp));
  await until(() => unread() === 0);
  const counts: unknown[] = [];
  anna.run(() => watch(unread, (count) => counts.push(count), { flush: "sync" }));
  await write(anna, roomId, "answer");
  await until(() => anna.client.getRoom(roomId)!.getReadReceiptForUserId(anna.client.getUserId()!));
  await until(() => anna.shown().at(-1)?.status === "sent");
  await ben.say(roomId, "two");
  await until(() => counts.length);
  expect(counts).toEqual([1]);
});

it("a late receipt for an older event leaves newer messages unread", async () => {
  const { anna, ben, roomId } = await pair();
  const unread = () => anna.state.rooms.sortedRooms.value.find(({ id }) => id === roomId)?.unreadCount;
  await ben.say(roomId, "one");
  await until(() => unread() === 1);
  const row = async () => (await anna.kit.rooms.getRoom(roomId))!;
  await until(async () => (await row()).lastMessageTimestamp);
  const room = anna.client.getRoom(roomId)!;
  const older = room
    .getLiveTimeline()
    .getEvents()
    .find((event) => event.isState())!;
  const content = { [older.getId()!]: { "m.read": { [anna.userId]: { ts: Date.now() } } } };
  const receipt = new MatrixEvent({ type: "m.receipt", content });
  anna.run(() => handleReceiptEvent(anna.state, receipt, room));
  await new Promise((resolve) => setTimeout(resolve, 300)); // receipts are collected for a moment
  const { lastReadInboundTs, lastMessageTimestamp } = await row();
  expect(lastReadInboundTs).toBeLessThan(lastMessageTimestamp!);
});

it("messages stay read while the server rejects receipts, and after a restart these are sent", async () => {
  const { anna, ben, roomId } = await pair();
  const unread = (device: Device) => device.state.rooms.sortedRooms.value.find(({ id }) => id === roomId)?.unreadCount;
  await ben.say(roomId, "one");
  await until(() => unread(anna) === 1);
  server.controls.fail("/read_markers", 503, "M_UNKNOWN", Infinity);
  await open(anna, roomId);
  await sees(anna, ["one"]);
  anna.run(() => advanceInboundWatermark(anna.state, roomId, anna.shown().at(-1)!.timestamp));
  const readUntil = async (device: Device) => (await device.kit.rooms.getRoom(roomId))?.lastReadInboundTs;
  await until(() => readUntil(anna));

  await endAll();
  server.controls.fail("/read_markers", 503, "M_UNKNOWN", Infinity);
  const again = await signIn({ address: anna.address });
  await until(() => again.client.getSyncState() === "SYNCING");
  await again.run(() => refreshRoomsNow(again.state));
  await expect.poll(() => unread(again)).toBe(0); // once the stored rooms are loaded

  const writer = await signIn({ address: ben.address });
  await open(writer, roomId);
  await expect.poll(() => writer.shown().at(-1)).toMatchObject({ content: "one", status: "sent" });
  server.controls.clearFaults();
  const statusAfterRefresh = () => {
    again.run(() => refreshRooms(again.state));
    return writer.shown().at(-1)?.status;
  };
  await expect.poll(statusAfterRefresh, { interval: 500 }).toBe("read");
});

it("sends no receipt after an absence if the server has the last one", async () => {
  const { anna, ben, roomId } = await pair();
  await open(anna, roomId);
  await ben.say(roomId, "one");
  await sees(anna, ["one"]);
  anna.run(() => advanceInboundWatermark(anna.state, roomId, anna.shown().at(-1)!.timestamp));
  await until(() => anna.client.getRoom(roomId)!.getReadReceiptForUserId(anna.userId, true));
  await endAll();
  const writer = await signIn({ address: ben.address });
  for (let n = 1; n <= 6; n++) await writer.client.sendText(roomId, `new ${n}`); // the sync returns only the last four
  const sending = vi.spyOn(MatrixClientService.prototype, "sendReadReceipt");
  const again = await signIn({ address: anna.address });
  await until(() => again.state.rooms.sortedRooms.value[0]?.unreadCount === 6);
  await again.run(() => refreshRoomsNow(again.state));
  await new Promise((resolve) => setTimeout(resolve, 500)); // enough time for a receipt
  expect(sending).not.toHaveBeenCalled();
  sending.mockRestore();
});

it("sends the receipt for messages that were read in another tab, if that tab was closed at once", async () => {
  const { anna, ben, roomId } = await pair();
  await ben.say(roomId, "one");
  const serverCount = () => anna.client.getRoom(roomId)!.getUnreadNotificationCount();
  await until(async () => serverCount() && (await anna.kit.messages.getMessages(roomId, 1))[0]?.content === "one");
  const [{ timestamp }] = await anna.kit.messages.getMessages(roomId, 1);
  await anna.kit.rooms.updateRoom(roomId, { lastReadInboundTs: timestamp }); // as the other tab has stored it
  await until(() => !serverCount(), 30_000);
});
