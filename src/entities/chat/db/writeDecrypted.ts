import { addressFromMatrixId } from "#entities/chat/messages/index";
import { awaitsDecryption, isDeletedMessage } from "./displayMessage";
import { withoutEditMark } from "./editBody";
import type { EventContext } from "./eventContext";
import { refreshLast } from "./lastMessage";
import { fillPlaceholder } from "./mergeMessages";
import { readMessageText } from "./messageText";
import { writeEdit, type RawEvent } from "./writeEdits";

/** Stores the decrypted text of a queued event. Resolves to false if its message is not stored yet. */
export async function writeDecrypted(
  context: EventContext,
  roomId: string,
  raw: RawEvent,
  body: string,
): Promise<boolean> {
  const { db, messages } = context;
  const eventId = raw.event_id ?? "";
  const relation = raw.content?.["m.relates_to"];
  if (relation?.rel_type === "m.replace" && relation.event_id) {
    await writeEdit(context, roomId, {
      targetEventId: relation.event_id,
      senderAddress: addressFromMatrixId(raw.sender ?? ""),
      newContent: withoutEditMark(body),
      editTs: raw.origin_server_ts,
    });
    await db.decryptionQueue.where("eventId").equals(eventId).delete();
    return true;
  }
  return db.changeMessages(async () => {
    const message = await messages.getByEventId(eventId);
    if (!message) return false;
    const isWaiting = !isDeletedMessage(message) && awaitsDecryption(message);
    const details = isWaiting ? readMessageText(body, message.senderId) : {};
    await fillPlaceholder(db, message, details);
    await refreshLast(db, message.localId!);
    return true;
  });
}
