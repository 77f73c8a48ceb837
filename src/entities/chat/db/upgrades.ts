/** Converts the rows of older databases to the current schema. Dexie runs all steps in one transaction. */
import type { Transaction } from "dexie";
import {
  ENCRYPTED_PLACEHOLDER,
  type LocalMessage,
  type LocalRoom,
  type MessageType,
  type Reactions,
} from "#entities/chat/types";
import type { ChatDatabase } from "./database";
import type { PendingRelation, PendingRelationsRow } from "./pendingRelations";
import { transferPreview } from "./messageText";
import type { DecryptionJob, PendingOp, SyncStateEntry } from "./rows";
import { removeReactionOf } from "./votesAndReactions";

const ORPHAN_MS = 24 * 60 * 60 * 1000;
const DELETED_ROOMS_KEY = "merelin-chat-deleted-rooms";

const messagesOf = (transaction: Transaction) => transaction.table<LocalMessage, number>("messages");
const roomsOf = (transaction: Transaction) => transaction.table<LocalRoom, string>("rooms");

async function removeDuplicates(transaction: Transaction): Promise<void> {
  const copies = new Map<string, LocalMessage[]>();
  const removed: number[] = [];
  await messagesOf(transaction).each((message) => {
    if (message.eventId) copies.set(message.eventId, [...(copies.get(message.eventId) ?? []), message]);
    else if (message.status === "pending" && message.timestamp < Date.now() - ORPHAN_MS) removed.push(message.localId!);
  });
  for (const rows of copies.values()) {
    const kept = rows.find((row) => row.status === "synced") ?? rows[0];
    removed.push(...rows.filter((row) => row !== kept).map((row) => row.localId!));
  }
  if (!removed.length) return;
  await messagesOf(transaction).bulkDelete(removed);
  console.info(`[ChatDB] Dedup migration: removed ${removed.length} duplicate/orphaned messages`);
}

async function fillReadWatermarks(transaction: Transaction): Promise<void> {
  const readUntil = new Map<string, number>();
  await messagesOf(transaction).each(({ roomId, status, timestamp }) => {
    if (status === "read") readUntil.set(roomId, Math.max(timestamp, readUntil.get(roomId) ?? 0));
  });
  const count = await roomsOf(transaction)
    .toCollection()
    .modify((room) => {
      room.lastReadOutboundTs = readUntil.get(room.id) ?? 0;
      room.lastReadInboundTs = 0;
    });
  console.info(`[ChatDB] Watermark migration: backfilled ${count} rooms`);
}

/** What these databases stored for a last message without text. */
const previewWords: Partial<Record<MessageType, string>> = {
  image: "[photo]",
  video: "[video]",
  audio: "[voice message]",
  file: "[file]",
  poll: "[poll]",
};

const isUnreadable = (text?: string | null) => !text || text === ENCRYPTED_PLACEHOLDER;

/** Texts sent from another device of the account were stored empty. Marks them as undecrypted. */
async function repairEmptyTexts(transaction: Transaction): Promise<void> {
  const marked = await messagesOf(transaction)
    .filter(
      (row) =>
        row.type === "text" &&
        !row.content &&
        row.decryptionStatus === "ok" &&
        row.status === "synced" &&
        !!row.eventId?.startsWith("$") &&
        !row.softDeleted &&
        !row.deleted &&
        !row.encryptedBody,
    )
    .modify({ content: ENCRYPTED_PLACEHOLDER, decryptionStatus: "pending" });
  if (marked) console.info(`[ChatDB] Cross-device heal: marked ${marked} empty messages for re-decryption`);

  let fixed = 0;
  for (const room of await roomsOf(transaction).toArray()) {
    if (!isUnreadable(room.lastMessagePreview)) continue;
    const last = await messagesOf(transaction)
      .where("[roomId+timestamp]")
      .between([room.id, 0], [room.id, Infinity], true, true)
      .reverse()
      .filter((message) => !message.softDeleted && !isUnreadable(message.content))
      .first();
    if (!last) continue;
    await roomsOf(transaction).update(room.id, {
      lastMessagePreview: (previewWords[last.type] ?? last.content).slice(0, 200),
      lastMessageTimestamp: last.timestamp,
      lastMessageSenderId: last.senderId,
    });
    fixed++;
  }
  if (fixed) console.info(`[ChatDB] Cross-device heal: fixed previews for ${fixed} rooms`);
}

async function addTombstones(transaction: Transaction): Promise<void> {
  await roomsOf(transaction)
    .filter((room) => room.isDeleted === undefined)
    .modify({ isDeleted: false, deletedAt: null, deleteReason: null });
  try {
    const stored = localStorage.getItem(DELETED_ROOMS_KEY);
    if (stored) {
      const roomIds = JSON.parse(stored) as string[];
      await roomsOf(transaction)
        .where("id")
        .anyOf(roomIds)
        .modify({ isDeleted: true, deletedAt: Date.now(), deleteReason: "removed", membership: "leave" });
      localStorage.removeItem(DELETED_ROOMS_KEY);
      console.info(`[ChatDB] Tombstone migration: migrated ${roomIds.length} deleted rooms from localStorage`);
    }
  } catch (error) {
    console.warn("[ChatDB] Tombstone migration: failed to migrate localStorage", error);
  }
  console.info("[ChatDB] Tombstone migration v6 complete");
}

async function renameJobStatuses(transaction: Transaction): Promise<void> {
  const newNames: Record<string, DecryptionJob["status"]> = { pending: "queued", failed: "waiting" };
  await transaction
    .table<DecryptionJob, number>("decryptionQueue")
    .where("status")
    .anyOf(Object.keys(newNames))
    .modify((job) => void (job.status = newNames[job.status]));
}

async function scheduleOperations(transaction: Transaction): Promise<void> {
  await transaction
    .table<PendingOp, number>("pendingOps")
    .filter((operation) => operation.nextAttemptAt === undefined)
    .modify({ nextAttemptAt: 0 });
}

async function emptyMediaCache(transaction: Transaction): Promise<void> {
  for (const table of ["mediaCacheIndex", "mediaCacheBlobs"]) {
    await transaction
      .table(table)
      .clear()
      .catch(() => undefined); // remaining entries are deleted when they are next requested
  }
  console.info("[ChatDB] Media cache v16 migration: wiped v15 index (no roomId)");
}

/** Pending relations get a table of their own, which has an index for rooms. */
async function movePendingRelations(transaction: Transaction): Promise<void> {
  const PREFIX = "early:";
  const waiting = transaction.table<SyncStateEntry, string>("syncState").where("key").startsWith(PREFIX);
  const rows = (await waiting.toArray()).map(({ key, value }) => ({
    eventId: key.slice(PREFIX.length),
    roomId: "",
    changes: value as PendingRelation[],
    updatedAt: Date.now(),
  }));
  await transaction.table<PendingRelationsRow, string>("earlyChanges").bulkPut(rows);
  await waiting.delete();
}

/** Deletes own reactions that were shown but not sent: nothing would send them after a reload. */
async function dropUnsentReactions(transaction: Transaction): Promise<void> {
  const { address } = transaction.db as ChatDatabase;
  await messagesOf(transaction)
    .filter(({ reactions = {} }) => unsentIn(reactions).length > 0)
    .modify((message) => {
      for (const emoji of unsentIn(message.reactions!))
        message.reactions = removeReactionOf(message.reactions!, emoji, address, true);
    });
}

const unsentIn = (reactions: Reactions) =>
  Object.keys(reactions).filter((emoji) => reactions[emoji].myEventId === "__optimistic__");

/** The room list showed amounts of transfers that had not been checked. */
async function resetTransferPreviews(transaction: Transaction): Promise<void> {
  await roomsOf(transaction)
    .filter((room) => room.lastMessageType === "transfer")
    .modify({ lastMessagePreview: transferPreview() });
}

export const upgrades: Record<number, (transaction: Transaction) => Promise<void>> = {
  3: removeDuplicates,
  4: fillReadWatermarks,
  5: repairEmptyTexts,
  6: addTombstones,
  10: renameJobStatuses,
  12: scheduleOperations,
  16: emptyMediaCache,
  18: async (transaction) => {
    await movePendingRelations(transaction);
    await dropUnsentReactions(transaction);
  },
  19: resetTransferPreviews,
};
