/** Stores own messages before they are sent. `confirmSent.ts` follows once the home server has them. */
import type { LocalMessage, LocalStatus, MessageDetails, MessageType } from "#entities/chat/types";
import type { ChatDatabase } from "./database";
import { emptiedQuote, isDeletedMessage } from "./displayMessage";
import { lastMessageOf, refreshLast } from "./lastMessage";
import { emptyQuotesOfDeleted } from "./quotes";
import { getByClientId, getPendingMessages } from "./readMessages";
import { CLOCK_TOLERANCE_MS } from "./serverTimes";

/** For functions that give or compare times. */
export interface MessageContext {
  readonly db: ChatDatabase;
  /** The home server's clock, by which all messages are ordered. */
  readonly serverNow: () => number;
}

export interface NewLocalMessage extends Pick<
  MessageDetails,
  | "replyTo"
  | "forwardedFrom"
  | "transferInfo"
  | "pollInfo"
  | "callLinkInfo"
  | "fileInfo"
  | "linkPreview"
  | "uploadProgress"
> {
  roomId: string;
  /** Own chain address. */
  senderId: string;
  content: string;
  type?: MessageType;
  localBlobUrl?: string;
  /** Generated if it is not given. */
  clientId?: string;
}

export function newMessage({ serverNow }: MessageContext, input: NewLocalMessage, index = 0): LocalMessage {
  return {
    ...input,
    type: input.type ?? "text",
    eventId: null,
    clientId: input.clientId ?? crypto.randomUUID(),
    timestamp: serverNow() + index,
    status: "pending",
    version: 1,
    softDeleted: false,
    decryptionStatus: "ok",
  };
}

/**
 * Stores an own message as the last one of its room. `alsoStore` adds the outbox operation and the file in the same
 * transaction. It must not wait for anything but the database.
 */
export async function createLocal(
  context: MessageContext,
  input: NewLocalMessage,
  alsoStore?: (message: LocalMessage) => Promise<unknown>,
): Promise<LocalMessage> {
  const [message] = await createAll(context, [input], alsoStore);
  return message;
}

/** Stores several messages in one transaction: all of them, or none. */
export async function createAll(
  context: MessageContext,
  inputs: readonly NewLocalMessage[],
  alsoStore?: (message: LocalMessage, index: number) => Promise<unknown>,
): Promise<LocalMessage[]> {
  const { db } = context;
  const messages = inputs.map((input, index) => newMessage(context, input, index));
  await db.changeMessages(async () => {
    for (const [index, message] of messages.entries()) {
      await putLast(db, message);
      await alsoStore?.(message, index);
    }
  });
  return messages;
}

async function putLast(db: ChatDatabase, message: LocalMessage): Promise<void> {
  const room = await db.rooms.get(message.roomId);
  const { timestamp: now } = message;
  const clearedAt = room?.clearedAtTs ?? 0; // messages up to this time are deleted
  const afterLast = Math.max(room?.lastMessageTimestamp ?? 0, clearedAt) + 1;
  // a new message follows the last one, even if the clock of its sender is slightly ahead
  if (now <= clearedAt || (afterLast > now && afterLast < now + CLOCK_TOLERANCE_MS)) message.timestamp = afterLast;
  const quoted = message.replyTo && (await getByClientId(db, message.replyTo.id));
  // the quoted message was sent after the user had begun the reply
  if (quoted?.eventId) message.replyTo = { ...message.replyTo!, id: quoted.eventId };
  if (quoted && isDeletedMessage(quoted)) message.replyTo = emptiedQuote(message.replyTo!);
  await emptyQuotesOfDeleted(db, [message]);
  message.localId = await db.messages.add(message);
  await db.rooms.update(message.roomId, {
    ...lastMessageOf(message),
    lastMessageReaction: null,
    updatedAt: message.timestamp,
  });
}

export async function updateStatus(
  db: ChatDatabase,
  message: { eventId?: string; clientId?: string },
  status: LocalStatus,
): Promise<void> {
  const { eventId, clientId } = message;
  if (eventId) await db.messages.where("eventId").equals(eventId).modify({ status });
  else if (clientId) await db.messages.where("clientId").equals(clientId).modify({ status });
}

export async function updateUploadProgress(db: ChatDatabase, clientId: string, uploadProgress: number): Promise<void> {
  await db.messages.where("clientId").equals(clientId).modify({ uploadProgress });
}

export async function markFailed(db: ChatDatabase, clientId: string): Promise<void> {
  await db.changeMessages(async () => {
    const message = await getByClientId(db, clientId);
    if (message) await setFailed(db, message);
  });
}

export async function setFailed(db: ChatDatabase, message: LocalMessage): Promise<void> {
  await db.messages.update(message.localId!, { status: "failed", uploadProgress: undefined });
  await refreshLast(db, message.localId!);
}

/** Gives unsent messages times after `ts`, and keeps their order. */
export async function moveUnsentAfter(db: ChatDatabase, roomId: string, ts: number): Promise<void> {
  await db.changeMessages(async () => {
    const unsent = (await getPendingMessages(db, roomId)).filter((row) => !row.eventId && row.timestamp <= ts);
    await db.messages.bulkPut(unsent.map((row, i) => ({ ...row, timestamp: ts + 1 + i })));
  });
}
