import { deleteMessage } from "./deleteMessage";
import type { EventContext } from "./eventContext";
import { writeEdit } from "./writeEdits";
import { writePollEnd, writeVote } from "./writePolls";
import { addReactions } from "./writeReactions";

/** Applies edits, reactions, votes and deletions that arrived before these messages were stored. */
export async function applyPendingRelations(
  context: EventContext,
  messages: readonly { roomId: string; eventId: string }[],
): Promise<void> {
  const { db, pending, redacted } = context;
  const roomIds = new Map(messages.map(({ eventId, roomId }) => [eventId, roomId]));
  // usually there are none, so this checks first, without locking the tables for writing
  if (await pending.isAnyFor([...roomIds.keys()]))
    await db.changeMessages(async () => {
      for (const change of await pending.take([...roomIds.keys()])) {
        if ("edit" in change) await writeEdit(context, roomIds.get(change.edit.targetEventId)!, change.edit);
        else if ("vote" in change) await writeVote(context, change.vote);
        else if ("pollEnd" in change) await writePollEnd(context, change.pollEnd.pollEventId, change.pollEnd.endedBy);
        else await addReactions(context, [change.reaction]);
      }
    });
  for (const [eventId, roomId] of roomIds)
    if (redacted.get(eventId) === roomId) await deleteMessage(context, roomId, eventId);
}
