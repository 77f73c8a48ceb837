/** Events that come together, from the history or from what the client has of a room, on their way into the database. */
import type { IncomingMessage } from "#entities/chat/db/index";
import type { RawEvent } from "../clientRoom";
import type { ChatState } from "../state";
import { applyChanges, changesAnotherMessage, reactionOf } from "./changedMessages";
import { applyRedaction, redactedIdOf } from "./redactions";

/**
 * `messages`: those among the events. Their reactions are stored together with them, since a page that closes half-way would take
 * both for known. Edits, votes and the rest may have to be decrypted first: that all is stored, who calls notes only then.
 */
export async function storeEvents(
  state: ChatState,
  roomId: string,
  events: readonly RawEvent[],
  messages: readonly IncomingMessage[],
  isAmidStored = true,
): Promise<void> {
  const reactions = new Map(events.map((event) => [event, reactionOf(state, event, roomId)]));
  await state.chatDbKitRef.value?.eventWriter.writeMessages(
    messages,
    [...reactions.values()].filter((reaction) => reaction !== undefined),
  );
  const changes = events.filter((event) => changesAnotherMessage(event) && !reactions.get(event));
  await applyChanges(state, changes, roomId);
  for (const event of isAmidStored ? events : []) {
    const redactedId = event.type === "m.room.redaction" && redactedIdOf(event);
    if (redactedId) await applyRedaction(state, roomId, redactedId, event);
  }
}
