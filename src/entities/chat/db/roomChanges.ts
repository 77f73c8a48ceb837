/** Reports each change of the table `rooms` once it is committed. */
import { Dexie, type Transaction } from "dexie";
import type { LocalRoom } from "#entities/chat/types";
import type { ChatDatabase } from "./database";

export type RoomChange = { type: "upsert"; room: LocalRoom } | { type: "delete"; roomId: string };

export const roomIdOf = (change: RoomChange) => (change.type === "upsert" ? change.room.id : change.roomId);

/**
 * Calls back once for each transaction, with its changes in the order of the writes. Includes those of other tabs. Returns a
 * function that unsubscribes.
 */
export function observeRoomChanges(db: ChatDatabase, callback: (changes: RoomChange[]) => void): () => void {
  const pending = new Map<Transaction, RoomChange[]>();
  let isStopped = false;

  const otherTabs = new BroadcastChannel(`rooms:${db.name}`);
  otherTabs.onmessage = async ({ data: roomIds }: MessageEvent<string[]>) => {
    const rooms = await db.rooms.bulkGet(roomIds).catch(() => undefined);
    if (!rooms || isStopped) return;
    callback(rooms.map((room, i) => (room ? { type: "upsert", room } : { type: "delete", roomId: roomIds[i] })));
  };

  function record(innermost: Transaction, change: RoomChange): void {
    let transaction = innermost;
    while (transaction.parent) transaction = transaction.parent;
    const changes = pending.get(transaction);
    if (changes) return void changes.push(change);
    pending.set(transaction, [change]);
    transaction.on("complete", () => {
      const committed = pending.get(transaction);
      pending.delete(transaction);
      if (!committed || isStopped) return;
      callback(committed);
      otherTabs.postMessage([...new Set(committed.map(roomIdOf))]);
    });
    transaction.on("abort", () => void pending.delete(transaction));
  }

  const onCreate = (_id: string, room: LocalRoom, transaction: Transaction) =>
    record(transaction, { type: "upsert", room: { ...room } });
  const onUpdate = (changes: object, _id: string, stored: LocalRoom, transaction: Transaction) => {
    const room = Dexie.deepClone(stored);
    for (const [path, value] of Object.entries(changes)) Dexie.setByKeyPath(room, path, value);
    record(transaction, { type: "upsert", room });
  };
  const onDelete = (roomId: string, _room: LocalRoom, transaction: Transaction) =>
    record(transaction, { type: "delete", roomId });

  db.rooms.hook("creating", onCreate);
  db.rooms.hook("updating", onUpdate);
  db.rooms.hook("deleting", onDelete);
  return () => {
    isStopped = true;
    otherTabs.close();
    db.rooms.hook("creating").unsubscribe(onCreate);
    db.rooms.hook("updating").unsubscribe(onUpdate);
    db.rooms.hook("deleting").unsubscribe(onDelete);
  };
}
