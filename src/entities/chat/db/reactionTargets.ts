/**
 * Stores which message each reaction belongs to. The removal of a reaction only names the reaction's own id, and its message
 * can be years old.
 */
import { Dexie } from "dexie";
import type { LocalMessage } from "#entities/chat/types";
import type { ChatDatabase } from "./database";
import type { SyncStateEntry } from "./rows";
import type { IncomingReaction } from "./votesAndReactions";

const keyOf = (reactionId: string) => `reaction:${reactionId}`;

type Target = Pick<IncomingReaction, "eventId" | "targetEventId">;

export async function storeReactionTargets(db: ChatDatabase, reactions: readonly Target[]): Promise<void> {
  await db.syncState.bulkPut(reactions.map(({ eventId, targetEventId: value }) => ({ key: keyOf(eventId), value })));
}

/** The reactions that were never stored. At a start the client reports old ones again, even if they were removed since. */
export async function newReactionsAmong<T extends Target>(db: ChatDatabase, reactions: readonly T[]): Promise<Set<T>> {
  const known = await db.syncState.bulkGet(reactions.map(({ eventId }) => keyOf(eventId)));
  return new Set(reactions.filter((_, i) => !known[i]));
}

const read = async (db: ChatDatabase, key: string) => (await db.syncState.get(key))?.value as string | undefined;

/** The id of the message that a reaction belongs to. Has to be called inside `ChatDatabase.changeMessages`. */
export async function targetOf(db: ChatDatabase, roomId: string, reactionId: string): Promise<string | undefined> {
  const target = await read(db, keyOf(reactionId));
  if (target || (await read(db, `reactions:${roomId}`))) return target;
  await storeTargetsInRoom(db, roomId);
  return read(db, keyOf(reactionId));
}

/** For reactions that earlier versions have stored. Reads all messages of a room, so this is done only once. */
async function storeTargetsInRoom(db: ChatDatabase, roomId: string): Promise<void> {
  const targets: SyncStateEntry[] = [{ key: `reactions:${roomId}`, value: "noted" }];
  await db.messages
    .where("[roomId+timestamp]")
    .between([roomId, Dexie.minKey], [roomId, Dexie.maxKey])
    .each((message) =>
      targets.push(...reactionIdsOf(message).map((id) => ({ key: keyOf(id), value: message.eventId }))),
    );
  await db.syncState.bulkPut(targets);
}

const reactionIdsOf = ({ reactions = {} }: LocalMessage) =>
  Object.values(reactions).flatMap(({ eventIds = {} }) => Object.keys(eventIds));

export async function deleteReactionTargets(db: ChatDatabase, messages: readonly LocalMessage[]): Promise<void> {
  const ids = messages.flatMap(reactionIdsOf);
  if (ids.length) await db.syncState.bulkDelete(ids.map(keyOf));
}
