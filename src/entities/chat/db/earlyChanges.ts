/**
 * Keeps what arrives before the message that it belongs to: the message may still be on its way through decryption, or be
 * loaded with older history only months later. Call these inside `ChatDatabase.changeMessages`, together with the look-up
 * that did not find the message.
 */
import type { ChatDatabase } from "./database";
import type { IncomingEdit } from "./messageChanges";
import type { IncomingReaction, IncomingVote } from "./votesAndReactions";

export type EarlyChange =
  | { edit: IncomingEdit }
  | { reaction: IncomingReaction }
  | { vote: IncomingVote }
  | { pollEnd: { pollEventId: string; endedBy: string } };

/** Nobody can fill the database with changes of a message that never comes. */
const MAX_PER_MESSAGE = 200;
const PREFIX = "early:";

export class EarlyChanges {
  constructor(private readonly db: ChatDatabase) {}

  async add(eventId: string, changes: readonly EarlyChange[]): Promise<void> {
    const key = PREFIX + eventId;
    const known = ((await this.db.syncState.get(key))?.value ?? []) as EarlyChange[];
    await this.db.syncState.put({ key, value: [...known, ...changes].slice(-MAX_PER_MESSAGE) });
  }

  /** The changes of these messages, which are no longer kept. */
  async take(eventIds: readonly string[]): Promise<EarlyChange[]> {
    const entries = (await this.db.syncState.bulkGet(eventIds.map((id) => PREFIX + id))).filter((entry) => !!entry);
    if (entries.length) await this.db.syncState.bulkDelete(entries.map(({ key }) => key));
    return entries.flatMap(({ value }) => value as EarlyChange[]);
  }

  /** A reaction was taken back before its message came. */
  async dropReaction(eventId: string): Promise<void> {
    await this.db.syncState
      .where("key")
      .startsWith(PREFIX)
      .modify((entry) => {
        const changes = entry.value as EarlyChange[];
        const left = changes.filter((change) => !("reaction" in change) || change.reaction.eventId !== eventId);
        if (left.length === changes.length) return false;
        entry.value = left;
      });
  }
}
