/** Stores several events of a room at once: a page of its history, or all that the client holds. */
import type { IncomingMessage } from "#entities/chat/db/index";
import type { RawEvent } from "../clientRoom";
import type { ChatState } from "../state";
import { applyChanges, changesAnotherMessage, reactionOf } from "./changedMessages";
import { applyRedaction, redactedIdOf } from "./redactions";

/**
 * `messages` are those among the events. With `hasOlderStored`, redactions may concern messages that are stored already.
 *
 * Messages and their reactions are stored in one step: if the page closed between the two, both would count as known. Edits and
 * votes follow, since they may have to be decrypted first. Callers record the events as loaded only after all of that.
 */
export async function storeEvents(
  state: ChatState,
  roomId: string,
  events: readonly RawEvent[],
  messages: readonly IncomingMessage[],
  hasOlderStored = true,
): Promise<void> {
  const reactions = new Map(events.map((event) => [event, reactionOf(state, event, roomId)]));
  await state.chatDbKitRef.value?.eventWriter.writeMessages(
    messages,
    [...reactions.values()].filter((reaction) => reaction !== undefined),
  );
  const changes = events.filter((event) => changesAnotherMessage(event) && !reactions.get(event));
  await applyChanges(state, changes, roomId);
  if (!hasOlderStored) return;
  for (const event of events) {
    const redactedId = event.type === "m.room.redaction" && redactedIdOf(event);
    if (redactedId) await applyRedaction(state, roomId, redactedId, event);
  }
}
