/** Which message each reaction belongs to. One that is taken back is named by its own id only, and its message may be years old. */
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

/** Those that no message has had yet: the client repeats old ones at a start, also those that were taken back since. */
export async function newReactionsAmong<T extends Target>(db: ChatDatabase, reactions: readonly T[]): Promise<Set<T>> {
  const noted = await db.syncState.bulkGet(reactions.map(({ eventId }) => keyOf(eventId)));
  return new Set(reactions.filter((_, i) => !noted[i]));
}

const read = async (db: ChatDatabase, key: string) => (await db.syncState.get(key))?.value as string | undefined;

/** Inside a transaction over the messages. */
export async function targetOf(db: ChatDatabase, roomId: string, reactionId: string): Promise<string | undefined> {
  const noted = await read(db, keyOf(reactionId));
  if (noted || (await read(db, `reactions:${roomId}`))) return noted;
  await noteStored(db, roomId);
  return read(db, keyOf(reactionId));
}

/** An earlier version has noted none. All messages of a room are gone through only once: there may be very many. */
async function noteStored(db: ChatDatabase, roomId: string): Promise<void> {
  const targets: SyncStateEntry[] = [{ key: `reactions:${roomId}`, value: "noted" }];
  await db.messages
    .where("[roomId+timestamp]")
    .between([roomId, Dexie.minKey], [roomId, Dexie.maxKey])
    .each((message) => targets.push(...idsOn(message).map((id) => ({ key: keyOf(id), value: message.eventId }))));
  await db.syncState.bulkPut(targets);
}

const idsOn = ({ reactions = {} }: LocalMessage) =>
  Object.values(reactions).flatMap(({ eventIds = {} }) => Object.keys(eventIds));

export async function deleteReactionTargets(db: ChatDatabase, messages: readonly LocalMessage[]): Promise<void> {
  const ids = messages.flatMap(idsOn);
  if (ids.length) await db.syncState.bulkDelete(ids.map(keyOf));
}
