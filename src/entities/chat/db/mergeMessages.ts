/** Merges messages from the home server into the database. The same message can arrive several times, and is stored once. */
import { ENCRYPTED_PLACEHOLDER, type FileInfo, type LocalMessage } from "#entities/chat/types";
import { confirmMessage } from "./confirmSent";
import type { ChatDatabase } from "./database";
import { addDecryptionJobs } from "./decryptionJobs";
import { isDeletedMessage } from "./displayMessage";
import { refreshLast } from "./lastMessage";
import { softDelete } from "./messageRemoval";
import type { MessageContext } from "./ownMessages";
import { queueRedaction, WITHOUT_TRACE } from "./queueRedaction";
import { emptyQuotesOfDeleted } from "./quotes";
import { getOfAnyRoom } from "./readMessages";
import { hasNewServerTime, applyServerTimes } from "./serverTimes";

/** "duplicate": the chat shows nothing new. */
export type MergeOutcome = "duplicate" | "updated" | "inserted";

/** Begins the client ids of messages that this device did not send. */
export const FOREIGN_CLIENT_ID = "srv_";

const isUnconfirmed = ({ status }: LocalMessage) => /^(pending|syncing|failed|cancelled)$/.test(status);

const isPlaceholder = (row: LocalMessage) => row.content === ENCRYPTED_PLACEHOLDER;

/** Whether a message that arrives again has been decrypted or deleted meanwhile. */
function hasChanged(stored: LocalMessage, message: LocalMessage): boolean {
  const isFromSameList = stored.localId === undefined;
  if (isFromSameList || isDeletedMessage(stored)) return false;
  if (isDeletedMessage(message)) return true;
  return isPlaceholder(stored) && (!isPlaceholder(message) || (!!message.encryptedBody && !stored.encryptedBody));
}

/** The server's description of an own file replaces one whose URL is only valid in the page that created it. */
function preferServerFileInfo(own?: FileInfo, fromServer?: FileInfo): { fileInfo?: FileInfo } {
  const isBetter = /^(mxc|https?):\/\//.test(fromServer?.url ?? "") && /^(blob:|data:|$)/.test(own?.url ?? "");
  return isBetter ? { fileInfo: fromServer } : {};
}

const eventIdOf = (message: LocalMessage) => message.eventId!;

/**
 * Merges messages in one transaction, and returns the outcome for each. `deferred` has the event ids of messages that are only
 * decrypted once their room is shown.
 */
export async function bulkInsert(
  context: MessageContext,
  messages: readonly LocalMessage[],
  deferred?: ReadonlySet<string>,
): Promise<MergeOutcome[]> {
  const { db } = context;
  return db.changeMessages(async () => {
    const byEventId = new Map((await getOfAnyRoom(db, messages.map(eventIdOf))).map((row) => [row.eventId!, row]));
    const byClientId = new Map((await getOwn(db, messages)).map((row) => [row.clientId, row]));
    const added: LocalMessage[] = [];
    const outcomes: MergeOutcome[] = [];
    const times = new Map<number, number>();
    const untraced = [...byEventId.values()].filter(({ isTraced }) => !isTraced).map(({ localId }) => localId!);
    for (const message of messages) {
      const own = byClientId.get(message.clientId);
      const known = byEventId.get(eventIdOf(message));
      const stored = own ?? known;
      if (own?.eventId && own.eventId !== message.eventId) {
        // the message was sent twice: the second event is deleted at the server
        if (!isDeletedMessage(message)) await queueRedaction(db, message.roomId, eventIdOf(message), WITHOUT_TRACE);
        outcomes.push("duplicate");
        continue;
      } else if (own && (!own.eventId || isUnconfirmed(own))) {
        outcomes.push(await mergeOwn(context, own, message));
        own.eventId = message.eventId; // so that a second event of the same message is recognised
      } else if (known) {
        // no `await` for duplicates: Dexie loses the transaction after a hundred of them without a request to the database
        outcomes.push(hasChanged(known, message) ? await updateStored(db, known, message) : "duplicate");
      } else {
        // The message was not sent from this database. A tab with a database of its own may have sent it, and deletes duplicates.
        added.push({ ...message, clientId: FOREIGN_CLIENT_ID + message.eventId, isTraced: true });
        outcomes.push("inserted");
      }
      if (!known) byEventId.set(eventIdOf(message), message);
      if (!stored?.localId || !hasNewServerTime(stored, message.timestamp)) continue;
      times.set(stored.localId, message.timestamp);
      outcomes[outcomes.length - 1] = "updated";
    }
    if (times.size) await applyServerTimes(db, times);
    // they were loaded again: any gap before them is recorded now, as for new messages (see `StoredHistory`)
    if (untraced.length) await db.messages.where("localId").anyOf(untraced).modify({ isTraced: true });
    await emptyQuotesOfDeleted(db, added);
    await db.messages.bulkAdd(added);
    await addDecryptionJobs(db, added, deferred);
    return outcomes;
  });
}

async function getOwn(db: ChatDatabase, messages: readonly LocalMessage[]): Promise<LocalMessage[]> {
  const clientIds = messages.map(({ clientId }) => clientId).filter((id) => !id.startsWith(FOREIGN_CLIENT_ID));
  return clientIds.length ? db.messages.where("clientId").anyOf(clientIds).toArray() : [];
}

/** The sync has returned an own message. */
async function mergeOwn(context: MessageContext, own: LocalMessage, message: LocalMessage): Promise<MergeOutcome> {
  const { db } = context;
  const changes: Partial<LocalMessage> = {
    serverTs: message.serverTs ?? message.timestamp,
    linkPreview: own.linkPreview ?? message.linkPreview,
    ...preferServerFileInfo(own.fileInfo, message.fileInfo),
  };
  // the outbox confirms messages with files itself
  const isUploading = !!own.localBlobUrl && own.status !== "failed" && !isDeletedMessage(own);
  if (isUploading) await db.messages.update(own.localId!, { ...changes, eventId: message.eventId });
  else await confirmMessage(context, own, eventIdOf(message), { ...changes, localBlobUrl: undefined });
  if (isDeletedMessage(message)) await softDelete(db, eventIdOf(message));
  return "updated";
}

async function updateStored(db: ChatDatabase, stored: LocalMessage, message: LocalMessage): Promise<MergeOutcome> {
  if (isDeletedMessage(message)) {
    await softDelete(db, eventIdOf(message));
    return "updated";
  }
  if (!isPlaceholder(message)) {
    const { type, content, transferInfo, callLinkInfo, fileInfo } = message;
    await fillPlaceholder(db, stored, { type, content, transferInfo, callLinkInfo, fileInfo });
    return "updated";
  }
  const { encryptedBody } = message;
  await db.messages.update(stored.localId!, { encryptedBody, decryptionStatus: "pending" });
  await refreshLast(db, stored.localId!);
  await addDecryptionJobs(db, [{ ...stored, encryptedBody }]);
  return "duplicate";
}

/** Stores the content of a message that has been decrypted, and removes it from the decryption queue. */
export async function fillPlaceholder(
  db: ChatDatabase,
  stored: LocalMessage,
  details: Partial<LocalMessage>,
): Promise<void> {
  const readable = { ...details, decryptionStatus: "ok", encryptedBody: undefined } as const;
  await db.messages.update(stored.localId!, readable);
  await db.decryptionQueue.where("eventId").equals(eventIdOf(stored)).delete();
}
