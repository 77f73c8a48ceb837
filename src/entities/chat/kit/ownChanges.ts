/** What a person does to messages: each is one transaction, which shows its effect and queues the work of telling others. */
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

/** Their arguments may be stored, and used by another page. */
export const ownChanges = (outbox: Outbox, eventWriter: EventWriter) => ({
  async send(submissions: readonly Submission[]): Promise<LocalMessage[]> {
    const [first] = submissions;
    // not all that is done stays noted: of very many, another page may begin some anew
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

  /** What the server does not have yet is not sent any more. */
  async remove(messages: readonly { roomId: string; id: string }[], forEveryone: boolean): Promise<void> {
    for (const { roomId, id } of messages) {
      const eventId = (await outbox.messages.getById(id))?.eventId;
      const isAsked = forEveryone && !!eventId;
      await eventWriter.delete(roomId, id, isAsked);
      if (isAsked) await outbox.enqueue("delete_message", roomId, { eventId });
    }
  },
});
