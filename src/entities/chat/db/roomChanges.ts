/** Tells of every change of the rooms table, once it is committed. */
import { Dexie, type Transaction } from "dexie";
import type { LocalRoom } from "#entities/chat/types";
import type { ChatDatabase } from "./database";

export type RoomChange = { type: "upsert"; room: LocalRoom } | { type: "delete"; roomId: string };

/** The changes of one transaction arrive in one list, in the order of the writes. Returns the function that ends it. */
export function observeRoomChanges(db: ChatDatabase, callback: (changes: RoomChange[]) => void): () => void {
  const pending = new Map<Transaction, RoomChange[]>();
  let stopped = false;

  function note(innermost: Transaction, change: RoomChange): void {
    let transaction = innermost;
    while (transaction.parent) transaction = transaction.parent;
    const changes = pending.get(transaction);
    if (changes) return void changes.push(change);
    pending.set(transaction, [change]);
    transaction.on("complete", () => {
      const committed = pending.get(transaction);
      pending.delete(transaction);
      if (committed && !stopped) callback(committed);
    });
    transaction.on("abort", () => void pending.delete(transaction));
  }

  const onCreate = (_id: string, room: LocalRoom, transaction: Transaction) =>
    note(transaction, { type: "upsert", room: { ...room } });
  const onUpdate = (changes: object, _id: string, stored: LocalRoom, transaction: Transaction) => {
    const room = Dexie.deepClone(stored);
    for (const [path, value] of Object.entries(changes)) Dexie.setByKeyPath(room, path, value);
    note(transaction, { type: "upsert", room });
  };
  const onDelete = (roomId: string, _room: LocalRoom, transaction: Transaction) =>
    note(transaction, { type: "delete", roomId });

  db.rooms.hook("creating", onCreate);
  db.rooms.hook("updating", onUpdate);
  db.rooms.hook("deleting", onDelete);
  return () => {
    stopped = true;
    db.rooms.hook("creating").unsubscribe(onCreate);
    db.rooms.hook("updating").unsubscribe(onUpdate);
    db.rooms.hook("deleting").unsubscribe(onDelete);
  };
}
