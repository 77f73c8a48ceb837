/** Which message each reaction belongs to. One that is taken back is named by its own id only, and its message may be years old. */
import type { LocalMessage } from "#entities/chat/types";
import type { ChatDatabase } from "./database";
import type { IncomingReaction } from "./votesAndReactions";

const keyOf = (reactionId: string) => `reaction:${reactionId}`;

export async function noteTargets(db: ChatDatabase, reactions: readonly IncomingReaction[]): Promise<void> {
  await db.syncState.bulkPut(reactions.map(({ eventId, targetEventId: value }) => ({ key: keyOf(eventId), value })));
}

/** Nothing for reactions that an earlier version has stored. */
export const targetOf = async (db: ChatDatabase, reactionId: string): Promise<string | undefined> =>
  (await db.syncState.get(keyOf(reactionId)))?.value as string | undefined;

export async function forgetTargets(db: ChatDatabase, messages: readonly LocalMessage[]): Promise<void> {
  const reactions = messages.flatMap((message) => Object.values(message.reactions ?? {}));
  const ids = reactions.flatMap(({ eventIds = {} }) => Object.keys(eventIds));
  if (ids.length) await db.syncState.bulkDelete(ids.map(keyOf));
}
