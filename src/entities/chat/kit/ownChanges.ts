/** The user's changes of messages. Each transaction changes the stored messages and queues the operation for the server. */
import { Dexie } from "dexie";
import {
  submitEdit,
  submitPollEnd,
  submitVote,
  toggleReaction,
  type Outbox,
  type Submission,
} from "#entities/chat/outbox/index";
import type { EventWriter } from "#entities/chat/db/index";
import type { LocalMessage } from "#entities/chat/types";

/** `WriteAheadLog` stores their arguments, and may run them in another page. */
export const ownChanges = (outbox: Outbox, eventWriter: EventWriter) => ({
  async send(submissions: readonly Submission[]): Promise<LocalMessage[]> {
    const [first] = submissions;
    // the log only remembers the last completed entries, so another page may run this again
    if (first && (await outbox.messages.getByClientId(first.message.clientId!))) return [];
    const stored = await outbox.submitAll(submissions);
    for (const [i, { type, payload }] of submissions.entries())
      if (type === "send_message" && !payload.noPreview)
        Dexie.ignoreTransaction(() => eventWriter.addLinkPreview(stored[i]));
    return stored;
  },

  edit: (id: string, text: string) => submitEdit(outbox, id, text),
  react: (id: string, emoji: string) => toggleReaction(outbox, id, emoji),
  vote: (id: string, optionId: string) => submitVote(outbox, id, optionId),
  endPoll: (id: string) => submitPollEnd(outbox, id),

  /** Unsent messages are deleted here and never sent. */
  async remove(messages: readonly { roomId: string; id: string }[], forEveryone: boolean): Promise<void> {
    for (const { roomId, id } of messages) {
      const eventId = (await outbox.messages.getById(id))?.eventId;
      const needsRedaction = forEveryone && !!eventId;
      await eventWriter.delete(roomId, id, needsRedaction);
      if (needsRedaction) await outbox.enqueue("delete_message", roomId, { eventId });
    }
  },
});
