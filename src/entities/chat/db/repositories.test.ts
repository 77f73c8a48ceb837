import "fake-indexeddb/auto";
import { beforeEach, describe, expect, it, vi } from "vitest";
import type { LocalRoom } from "#entities/chat/types";
import { searchMessages } from "./messageSearch";
import type { RoomChange } from "./roomChanges";
import { SearchCacheRepository, UserRepository } from "./smallRepositories";
import { incoming, ME, openTestDatabase, PEER, ROOM } from "./testSetup";

let { db, messages, rooms, writer } = openTestDatabase();
beforeEach(() => void ({ db, messages, rooms, writer } = openTestDatabase()));

const room = async () => (await rooms.getRoom(ROOM)) as LocalRoom;
const DAY = 86_400_000;

describe("reading a timeline", () => {
  beforeEach(() =>
    writer.writeMessages([1, 2, 3, 3, 4, 5].map((timestamp, i) => incoming({ eventId: `$${i}`, timestamp }))),
  );
  const ids = (rows: { eventId: string | null }[]) => rows.map(({ eventId }) => eventId).join(" ");

  it("returns messages in order, within the given times", async () => {
    expect(ids(await messages.getMessages(ROOM, 3))).toBe("$3 $4 $5");
    expect(ids(await messages.getMessages(ROOM, 50, 4, 1))).toBe("$1 $2 $3");
    expect(ids(await messages.getMessages(ROOM, 50, 4, 4))).toBe("");
    expect(ids(await messages.getMessagesAfter(ROOM, 1, 2, 2))).toBe("$2 $3");
  });

  it("counts unread messages, and finds the last one that is not deleted", async () => {
    await writer.writeRedaction({ redactedEventId: "$5", roomId: ROOM });
    await writer.writeMessage(
      incoming({ timestamp: 4, type: "system", systemMeta: { template: "", senderAddr: PEER } }),
    );
    expect(await messages.countInboundAfter(ROOM, 2, ME)).toBe(3);
    expect(await messages.countInboundAfter(ROOM, 2, PEER)).toBe(0);
    expect(await messages.countInbound(ROOM, { after: 0, upTo: 3 }, ME, 2)).toBe(2);
    expect((await messages.getLastNonDeleted(ROOM))?.timestamp).toBe(4);
  });
});

it("stores each message once, even if two pages with it arrive at the same time", async () => {
  const page = Array.from({ length: 150 }, (_, i) => incoming({ eventId: `$${i}`, timestamp: i + 1 }));
  await writer.writeMessages(page.slice(0, -10));
  await Promise.all([page, page.slice(-10)].map((events) => writer.writeMessages(events)));
  expect(await db.messages.count()).toBe(page.length);
});

it("deletes a cleared history together with its pending work", async () => {
  await writer.writeMessages([1, 2, 3].map((timestamp) => incoming({ timestamp })));
  const forgotten: string[] = [];
  db.onMessagesDeleted = (roomId) => void forgotten.push(roomId);
  expect(await messages.purgeBeforeTimestamp(ROOM, 2)).toBe(2);
  expect(await db.messages.count()).toBe(1);
  expect(forgotten).toEqual([ROOM]);
});

it("completes a clearing that a reload has interrupted, and hides the messages from searches", async () => {
  await writer.writeMessages([1, 2, 3].map((timestamp) => incoming({ timestamp, content: `Text ${timestamp}` })));
  await rooms.updateRoom(ROOM, { clearedAtTs: 2 });
  const searched = [{ id: ROOM, lastMessageAt: 3, clearedAt: 2 }];
  for await (const found of searchMessages({ db }, "text", { rooms: searched })) expect(found).toHaveLength(1);
  expect(await messages.purgeCleared()).toBe(2);
  expect((await db.messages.toArray()).map(({ content }) => content)).toEqual(["Text 3"]);
  const clearedAtTs = Date.now() + 60_000; // the newest message may be ahead of this device's clock
  await rooms.updateRoom(ROOM, { clearedAtTs });
  await messages.createLocal({ roomId: ROOM, senderId: ME, content: "Waits to be sent" });
  expect(await messages.purgeCleared()).toBe(1);
  expect(await messages.getMessagesAfter(ROOM, clearedAtTs)).toMatchObject([{ content: "Waits to be sent" }]);
});

it("empties the quotes of a deleted message also many messages later, and after a reload", async () => {
  const between = Array.from({ length: 300 }, (_, i) => incoming({ timestamp: i + 3 }));
  const old = ["$old", "$older"].map((eventId, i) => incoming({ eventId, timestamp: 2 - i }));
  const answers = old.map(({ eventId: id }) =>
    incoming({ eventId: `${id} answer`, replyTo: { id, senderId: PEER, content: "Secret", type: "text" } }),
  );
  await writer.writeMessages([...old, ...between, ...answers]);
  const quoteOf = async (repository: typeof messages, id: string) =>
    (await repository.getByEventId(`${id} answer`))?.replyTo;
  await writer.writeRedaction({ redactedEventId: "$old", roomId: ROOM });
  await vi.waitFor(async () => expect(await quoteOf(messages, "$old")).toMatchObject({ content: "", deleted: true }));

  vi.spyOn(console, "warn").mockImplementation(() => {});
  await writer.writeRedaction({ redactedEventId: "$older", roomId: ROOM });
  db.close();
  const { messages: later } = openTestDatabase(db.address);
  expect(await quoteOf(later, "$older")).toMatchObject({ content: "Secret" });
  await later.emptyLaterQuotes();
  expect(await quoteOf(later, "$older")).toMatchObject({ content: "", deleted: true });
});

describe("data of a room from the client", () => {
  const stored = { id: ROOM, name: "Room", unreadCount: 3, updatedAt: 5000 };
  beforeEach(() => rooms.bulkSyncRooms([{ ...stored, lastReadInboundTs: 4000 }]));

  it.each<[string, Partial<LocalRoom>, Record<string, unknown>, Partial<LocalRoom>]>([
    ["is not written if nothing has changed", { topic: "kept" }, { syncedAt: 1 }, { topic: "kept", unreadCount: 3 }],
    ["does not change the unread count", {}, { name: "New", unreadCount: 0 }, { name: "New", unreadCount: 3 }],
    ["revives a deleted room", { isDeleted: true, deletedAt: 1 }, {}, { isDeleted: false, deletedAt: null }],
    ["never changes the recipient", { peer: "ben" }, { name: "New", peer: "eve" }, { name: "New", peer: "ben" }],
    ["takes over the consent to unencrypted messages", {}, { isOpen: true }, { isOpen: true }],
    ["keeps the latest time of activity", {}, { name: "New", updatedAt: 1 }, { name: "New", updatedAt: 5000 }],
    [
      "keeps the time of the last message, by which it counts as read",
      { lastMessageTimestamp: 5000 },
      { updatedAt: 6000 },
      { lastMessageTimestamp: 5000, updatedAt: 6000 },
    ],
  ])("%s", async (_, before, entry, after) => {
    await rooms.updateRoom(ROOM, before);
    await rooms.bulkSyncRooms([{ ...stored, unreadCount: 9, ...entry }]);
    expect(await room()).toMatchObject(after);
  });
});

it("takes over the unread count of a new room even if its messages were stored before", async () => {
  await writer.writeMessage(incoming());
  await rooms.bulkSyncRooms([{ id: ROOM, name: "Room", unreadCount: 3 }]);
  expect(await room()).toMatchObject({ name: "Room", unreadCount: 3 });
});

it("only moves read markers forward", async () => {
  await writer.ensureRoomExists(ROOM);
  await rooms.setUnreadCount(ROOM, 2);
  expect(await rooms.markAsRead(ROOM, 10)).toBe(true);
  await rooms.setUnreadCount(ROOM, 1);
  expect(await rooms.markAsRead(ROOM, 10)).toBe(false);
  await rooms.advanceOutboundWatermarks(new Map([[ROOM, 10]]));
  await rooms.advanceOutboundWatermarks(new Map([[ROOM, 9]]));
  expect(await room()).toMatchObject({ unreadCount: 1, lastReadInboundTs: 10, lastReadOutboundTs: 10 });
});

it("shows the text of a push notification only if it is new", async () => {
  await writer.writeMessage(incoming({ timestamp: 100, type: "image" }));
  expect(await rooms.optimisticUpdateFromPush(ROOM, "old", 100)).toBe(false);
  const { eventId } = (await db.messages.toArray())[0];
  expect(await rooms.optimisticUpdateFromPush(ROOM, "known", 101, "", "text", eventId!)).toBe(false);
  expect(await rooms.optimisticUpdateFromPush(ROOM, "new", 101)).toBe(true);
  expect(await room()).toMatchObject({ lastMessagePreview: "new", lastMessageType: "text", unreadCount: 1 });
});

it("deletes rooms and their messages a month after they were marked as deleted", async () => {
  await writer.writeMessages([incoming(), incoming({ roomId: "!recent:test" })]);
  await writer.writeMessages([incoming({ roomId: "!recent:test" })]);
  await rooms.bulkTombstoneRooms([ROOM, "!recent:test"], "left");
  expect(await rooms.getAllRooms()).toEqual([]);
  await rooms.updateRoom(ROOM, { deletedAt: Date.now() - 31 * DAY });
  expect(await rooms.garbageCollectTombstones()).toBe(1);
  expect((await db.messages.toArray()).map(({ roomId }) => roomId)).toEqual(["!recent:test", "!recent:test"]);
});

it("removes a room with all pending edits, and keeps its row until the end", async () => {
  await writer.writeMessage(incoming());
  await writer.writeEdit(ROOM, { targetEventId: "$unknown", senderAddress: PEER, newContent: "secret" });
  await writer.writeEdit("!other", { targetEventId: "$other", senderAddress: PEER, newContent: "stays" });
  const stop = () => {
    throw new Error("page closed");
  };
  db.messages.hook("deleting").subscribe(stop);
  await expect(rooms.removeRoom(ROOM)).rejects.toThrow("page closed");
  expect(await room()).toBeDefined();
  db.messages.hook("deleting").unsubscribe(stop);
  await rooms.removeRoom(ROOM);
  expect([await room(), await db.messages.count()]).toEqual([undefined, 0]);
  expect(await db.earlyChanges.toArray()).toMatchObject([{ eventId: "$other" }]);
});

it("reports changes of rooms once they are committed, in one list per transaction", async () => {
  const calls: RoomChange[][] = [];
  const stop = rooms.observeRoomChanges((changes) => void calls.push(changes));
  await rooms.bulkSyncRooms([{ id: "!a" }, { id: "!b" }]);
  await db
    .changeMessages(async () => {
      await rooms.updateRoom("!a", { name: "undone" });
      throw new Error("rolled back");
    })
    .catch(() => {});
  await rooms.updateRoom("!a", { lastMessageReaction: { emoji: "👍", senderAddress: PEER, timestamp: 1 } });
  await rooms.updateRoom("!a", { lastMessageReaction: { emoji: "👎", senderAddress: PEER, timestamp: 1 } });
  await rooms.removeRoom("!b");
  stop();
  await rooms.removeRoom("!a");
  expect(calls).toMatchObject([
    [{ room: { id: "!a" } }, { room: { id: "!b" } }],
    [{ room: { id: "!a", name: "", lastMessageReaction: { emoji: "👍" } } }],
    [{ type: "upsert", room: { lastMessageReaction: { emoji: "👎", senderAddress: PEER } } }],
    [{ type: "delete", roomId: "!b" }],
  ]);
});

it("keeps the time when a contact name was removed", async () => {
  const users = new UserRepository(db);
  await users.upsertUser({ address: PEER, name: "Peer", updatedAt: 1, syncedAt: 1 });
  await users.setAlias(PEER, "Friend", 5);
  expect(await users.getAllAliases()).toEqual(new Map([[PEER, { alias: "Friend", updatedAt: 5 }]]));
  await users.setAlias(PEER, null, 6);
  expect(await users.getAllAliases()).toEqual(new Map());
  expect(await users.getUser(PEER)).toEqual({
    address: PEER,
    name: "Peer",
    updatedAt: 1,
    syncedAt: 1,
    aliasUpdatedAt: 6,
  });
});

it("returns no expired search results, and ignores errors of the database", async () => {
  await new SearchCacheRepository(db).put(" Query ", ["result"]);
  expect(await new SearchCacheRepository(db).get("query")).toEqual(["result"]);
  await new SearchCacheRepository(db, -1).put("old", []);
  expect(await new SearchCacheRepository(db).get("old")).toBeNull();
  db.close();
  expect(await new SearchCacheRepository(db).get("query")).toBeNull();
});
