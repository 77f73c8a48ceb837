/**
 * Keeps what arrives before the message that it belongs to: the message may still be on its way through decryption, or be
 * loaded with older history only months later. Call these inside `ChatDatabase.changeMessages`, together with the look-up
 * that did not find the message.
 */
import type { ChatDatabase } from "./database";
import type { IncomingEdit } from "./messageChanges";
import type { IncomingReaction, IncomingVote } from "./votesAndReactions";

export type PendingRelation =
  | { edit: IncomingEdit }
  | { reaction: IncomingReaction }
  | { vote: IncomingVote }
  | { pollEnd: { pollEventId: string; endedBy: string } };

export interface PendingRelationsRow {
  /** Of the message that they belong to. */
  eventId: string;
  /** Empty where an earlier version did not note it. */
  roomId: string;
  changes: PendingRelation[];
  updatedAt: number;
}

/** Nobody can fill the database with changes of messages that never come. */
const MAX_PER_MESSAGE = 200;
const MAX_MESSAGES = 5000;

/** Of each person's edits the newest counts, and each may be as long as a message can be. */
function withoutOutdatedEdits(changes: readonly PendingRelation[]): PendingRelation[] {
  const newest = new Map<string, PendingRelation>();
  const timeOf = (change?: PendingRelation) => (change && "edit" in change ? (change.edit.editTs ?? Infinity) : 0);
  for (const change of changes)
    if ("edit" in change && timeOf(change) >= timeOf(newest.get(change.edit.senderAddress)))
      newest.set(change.edit.senderAddress, change);
  return changes.filter((change) => !("edit" in change) || newest.get(change.edit.senderAddress) === change);
}

export class PendingRelations {
  constructor(private readonly db: ChatDatabase) {}

  async add(roomId: string, eventId: string, changes: readonly PendingRelation[]): Promise<void> {
    const { earlyChanges } = this.db;
    const known = (await earlyChanges.get(eventId))?.changes ?? [];
    const latest = withoutOutdatedEdits([...known, ...changes]).slice(-MAX_PER_MESSAGE);
    await earlyChanges.put({ eventId, roomId, changes: latest, updatedAt: Date.now() });
    const excess = (await earlyChanges.count()) - MAX_MESSAGES;
    if (excess > 0) await earlyChanges.orderBy("updatedAt").limit(excess).delete();
  }

  async isAnyFor(eventIds: readonly string[]): Promise<boolean> {
    const { earlyChanges } = this.db;
    return (await earlyChanges.count()) > 0 && (await earlyChanges.bulkGet([...eventIds])).some(Boolean);
  }

  /** The changes of these messages, which are no longer kept. */
  async take(eventIds: readonly string[]): Promise<PendingRelation[]> {
    const rows = (await this.db.earlyChanges.bulkGet([...eventIds])).filter((row) => !!row);
    if (rows.length) await this.db.earlyChanges.bulkDelete(rows.map(({ eventId }) => eventId));
    return rows.flatMap(({ changes }) => changes);
  }

  /** A reaction was taken back before its message came. */
  async dropReaction(roomId: string, reactionEventId: string): Promise<void> {
    await this.db.earlyChanges
      .where("roomId")
      .anyOf(roomId, "")
      .modify((row) => {
        const left = row.changes.filter(
          (change) => !("reaction" in change) || change.reaction.eventId !== reactionEventId,
        );
        if (left.length === row.changes.length) return false;
        row.changes = left;
      });
  }
}
