/** Applies edits to stored messages. Those that arrive before their message are stored until it follows. */
import { ENCRYPTED_PLACEHOLDER } from "#entities/chat/types";
import type { ChatDatabase } from "./database";
import { addDecryptionJobs } from "./decryptionJobs";
import { localMessageTimelineId } from "./displayMessage";
import type { Edit } from "./editMessages";
import type { EventContext } from "./eventContext";
import { refreshLast } from "./lastMessage";

/** The fields of a raw event that are needed to apply an edit. */
export interface RawEvent {
  event_id?: string;
  sender?: string;
  origin_server_ts?: number;
  content?: { "m.relates_to"?: { rel_type?: string; event_id?: string } };
}

export interface IncomingEdit {
  targetEventId: string;
  /** Edits by anyone but the message's sender are ignored. */
  senderAddress: string;
  newContent: string;
  /** Server time of the edit. */
  editTs?: number;
  /** The raw edit event, while `newContent` is the placeholder for an undecrypted text. */
  encryptedRaw?: RawEvent;
}

export async function writeEdit(context: EventContext, roomId: string, edit: IncomingEdit): Promise<void> {
  await writeEdits(context, roomId, [edit]);
}

/** Writes all edits of a page of history in one transaction, which is much faster. */
export async function writeEdits(context: EventContext, roomId: string, edits: readonly IncomingEdit[]): Promise<void> {
  const { db, messages, rooms, pending } = context;
  // A message keeps its readable text until the edit can be read too.
  const isReadable = ({ newContent }: IncomingEdit) => newContent !== ENCRYPTED_PLACEHOLDER;
  for (const { encryptedRaw } of edits.filter((edit) => !isReadable(edit))) await queueEdit(db, roomId, encryptedRaw);
  const readable = edits.filter(isReadable);
  if (!readable.length) return;
  await db.changeMessages(async () => {
    const rows = await messages.getOfAnyRoom(readable.map(({ targetEventId }) => targetEventId));
    const byId = new Map(rows.map((row) => [row.eventId!, row]));
    const allowed: Edit[] = [];
    for (const edit of readable) {
      const message = byId.get(edit.targetEventId);
      if (!message) await pending.add(roomId, edit.targetEventId, [{ edit }]);
      else if (message.senderId === edit.senderAddress && message.roomId === roomId) allowed.push({ ...edit, message });
    }
    const changed = await messages.edit(allowed);
    const lastId = (await rooms.getRoom(roomId))?.lastMessageEventId;
    const last = changed.find((message) => localMessageTimelineId(message) === lastId);
    if (last) await refreshLast(db, last.localId!);
  });
}

async function queueEdit(db: ChatDatabase, roomId: string, raw?: RawEvent): Promise<void> {
  if (!raw?.event_id) return;
  const job = { eventId: raw.event_id, roomId, encryptedBody: JSON.stringify(raw) };
  await db.transaction("rw", db.decryptionQueue, async () => addDecryptionJobs(db, [job]));
}
