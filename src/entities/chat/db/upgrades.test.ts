import "fake-indexeddb/auto";
import { Dexie } from "dexie";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { ChatDatabase, chatDatabaseName } from "./database";
import { MessageRepository } from "./messageRepository";

const schemas = {
  2: {
    rooms: "id, updatedAt, membership",
    messages: "++localId, eventId, clientId, [roomId+timestamp], [roomId+status], senderId",
    users: "address, updatedAt",
    pendingOps: "++id, [roomId+createdAt], status",
    syncState: "key",
    attachments: "++id, messageLocalId, status",
    decryptionQueue: "++id, eventId, roomId, status, [status+nextAttemptAt]",
  },
};
const HOUR = 3_600_000;

/** A database as an earlier version left it, opened by this one. */
async function upgrade(
  version: number,
  rows: Record<string, object[]>,
  address: string = crypto.randomUUID(),
): Promise<ChatDatabase> {
  const old = new Dexie(chatDatabaseName(address));
  old.version(version).stores(schemas[2]);
  for (const [table, content] of Object.entries(rows)) await old.table(table).bulkAdd(content);
  old.close();
  const db = new ChatDatabase(address);
  await db.open();
  return db;
}

const storage = new Map<string, string>();
beforeEach(() => {
  vi.spyOn(console, "info").mockImplementation(() => {});
  vi.spyOn(console, "warn").mockImplementation(() => {});
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => storage.get(key) ?? null,
    removeItem: (key: string) => storage.delete(key),
  });
});
afterEach(() => {
  vi.unstubAllGlobals();
  storage.clear();
});

it("upgrades the oldest databases: one row per message, readable previews, current names of job states", async () => {
  const text = { roomId: "!r", type: "text", decryptionStatus: "ok" };
  const db = await upgrade(2, {
    rooms: [{ id: "!r", lastMessagePreview: "[encrypted]" }, { id: "!unread" }],
    messages: [
      { ...text, eventId: "$1", status: "pending", timestamp: 1, content: "duplicate" },
      { ...text, eventId: "$1", status: "synced", timestamp: 1, content: "kept" },
      { ...text, eventId: null, status: "pending", timestamp: Date.now() - 25 * HOUR, content: "given up" },
      { ...text, eventId: null, status: "pending", timestamp: Date.now() - 23 * HOUR, content: "still waits" },
      { ...text, eventId: "$2", status: "synced", timestamp: 2, content: "" },
      { ...text, eventId: "$3", status: "read", timestamp: 3, content: "", type: "image" },
    ],
    pendingOps: [{ roomId: "!r", status: "pending" }],
    decryptionQueue: ["pending", "failed", "processing", "dead"].map((status) => ({ status })),
  });

  const messages = await db.messages.orderBy("localId").toArray();
  expect(messages.map(({ content }) => content)).toEqual(["kept", "still waits", "[encrypted]", ""]);
  expect(messages[2].decryptionStatus).toBe("pending");
  expect(await db.rooms.toArray()).toMatchObject([
    { id: "!r", lastMessagePreview: "still waits", lastReadOutboundTs: 3, lastReadInboundTs: 0, isDeleted: false },
    { id: "!unread", lastReadOutboundTs: 0 },
  ]);
  const jobs = await db.decryptionQueue.toArray();
  expect(jobs.map(({ status }) => status)).toEqual(["queued", "waiting", "processing", "dead"]);
  expect(await db.pendingOps.toArray()).toMatchObject([{ nextAttemptAt: 0 }]);
});

it.each([
  [
    "takes over deleted rooms from local storage",
    '["!r", "!unknown"]',
    { isDeleted: true, deleteReason: "removed", membership: "leave" },
    false,
  ],
  ["ignores a damaged list of deleted rooms", "{", { isDeleted: false }, true],
])("%s", async (_, list, room, isKept) => {
  storage.set("merelin-chat-deleted-rooms", list);
  const db = await upgrade(5, { rooms: [{ id: "!r", membership: "join" }] });
  expect(await db.rooms.get("!r")).toMatchObject(room);
  expect(storage.has("merelin-chat-deleted-rooms")).toBe(isKept);
});

it("deletes own reactions that were never sent, and keeps pending relations", async () => {
  const mine = { count: 1, users: ["PMe"], myEventId: "__optimistic__" };
  const both = { count: 2, users: ["PMe", "PPeer"], myEventId: "__optimistic__" };
  const db = await upgrade(
    2,
    {
      messages: [
        { roomId: "!r", eventId: "$m", timestamp: 1, status: "synced", reactions: { "👍": mine, "❤️": both } },
      ],
      syncState: [{ key: "early:$later", value: [{ pollEnd: { pollEventId: "$later", endedBy: "PPeer" } }] }],
    },
    "PMe",
  );
  const [message] = await db.messages.toArray();
  expect(message.reactions).toEqual({ "❤️": { count: 1, users: ["PPeer"], eventIds: {} } });
  expect(await db.syncState.count()).toBe(0);
  expect(await db.earlyChanges.toArray()).toMatchObject([{ eventId: "$later", changes: [{ pollEnd: {} }] }]);
});

it("keeps old transfers, and shows them as unchecked in the room list", async () => {
  const transferInfo = { txId: "ab".repeat(32), amount: 5, from: "PPeer", to: "PMe" };
  const db = await upgrade(18, {
    rooms: [{ id: "!r", lastMessageType: "transfer", lastMessagePreview: "5 NUVOT" }],
    messages: [{ roomId: "!r", eventId: "$t", timestamp: 1, type: "transfer", transferInfo }],
  });
  expect(await new MessageRepository(db).getTransfers()).toMatchObject([{ eventId: "$t", transferInfo }]);
  expect(await db.rooms.get("!r")).toMatchObject({ lastMessagePreview: "[transfer]" });
});

it("is not created again by a write after another tab has deleted it", async () => {
  const db = await upgrade(2, {});
  await Dexie.delete(db.name);
  await expect(db.decryptionQueue.count()).rejects.toThrow("Database has been closed");
  expect(await Dexie.exists(db.name)).toBe(false);
});
