/**
 * Stores edits, reactions and votes that arrive before their message. The message may follow at once, or months later when the
 * user loads older history. Call these methods inside `ChatDatabase.changeMessages`, in the transaction that looked for the
 * message.
 */
import type { ChatDatabase } from "./database";
import type { IncomingEdit } from "./writeEdits";
import type { IncomingReaction, IncomingVote } from "./votesAndReactions";

export type PendingRelation =
  | { edit: IncomingEdit }
  | { reaction: IncomingReaction }
  | { vote: IncomingVote }
  | { pollEnd: { pollEventId: string; endedBy: string } };

/** The table and its fields were named when this was called "early changes". */
export interface PendingRelationsRow {
  /** The id of the message. */
  eventId: string;
  /** Empty in rows of earlier versions. */
  roomId: string;
  changes: PendingRelation[];
  updatedAt: number;
}

/** These limits keep other people from filling the database with relations to messages that don't exist. */
const MAX_PER_MESSAGE = 200;
const MAX_MESSAGES = 5000;

/** Keeps only each sender's newest edit, since edits can be long. */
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

  /** Returns and deletes the relations of these messages. */
  async take(eventIds: readonly string[]): Promise<PendingRelation[]> {
    const rows = (await this.db.earlyChanges.bulkGet([...eventIds])).filter((row) => !!row);
    if (rows.length) await this.db.earlyChanges.bulkDelete(rows.map(({ eventId }) => eventId));
    return rows.flatMap(({ changes }) => changes);
  }

  /** For a reaction that is removed before its message arrives. */
  async dropReaction(roomId: string, reactionEventId: string): Promise<void> {
    await this.db.earlyChanges
      .where("roomId")
      .anyOf(roomId, "")
      .modify((row) => {
        const remaining = row.changes.filter(
          (change) => !("reaction" in change) || change.reaction.eventId !== reactionEventId,
        );
        if (remaining.length === row.changes.length) return false;
        row.changes = remaining;
      });
  }
}
