/** Turns an event of a room into a message of its conversation. */
import { objectOmit } from "@vueuse/core";
import {
  isSafeKey,
  readMessageText,
  readTransfer,
  transferCaption,
  type IncomingMessage,
} from "#entities/chat/db/index";
import { addressFromMatrixId, messageTypeFromMime } from "#entities/chat/messages/index";
import {
  ENCRYPTED_PLACEHOLDER,
  type DisplayMessage,
  type FileInfo,
  type MessageDetails,
  type MessageType,
  type PollInfo,
} from "#entities/chat/types";
import { yieldToEventLoop } from "#shared/lib/async/eventLoop";
import { MAX_NAME_LENGTH } from "#entities/platform/maxNameLength";
import { isRemovedWithoutTrace, type RawEvent } from "../clientRoom";
import { findInvitation } from "./callInvitation";
import { parseFileInfo } from "./fileInfo";
import { callMessageFrom } from "./callRecord";
import { ensureRoomCrypto } from "../ensureRoomCrypto";
import type { ChatState } from "../state";
import { buildSystemMessage } from "./systemMessage";

export const POLL_START = "org.matrix.msc3381.poll.start";
/** After so many, the page can respond to the user. */
const DECRYPTIONS_PER_SLICE = 5;
/** The limit of the Matrix protocol. */
const MAX_ANSWERS = 20;
/** Five times the limit of this client's own polls. */
const MAX_POLL_TEXT_LENGTH = 1000;

type Content = NonNullable<RawEvent["content"]>;
type MessageContent = { type: MessageType; content: string } & MessageDetails;

const text = (value: unknown): string => (typeof value === "string" ? value : "");

/** Earlier versions wrote amounts in units of 1e-8 coins. */
const inCoins = (amount: unknown) => (Number(amount) > 1000 ? Number(amount) / 1e8 : amount);

export const isRedacted = ({ content, unsigned }: RawEvent): boolean =>
  !!unsigned?.redacted_because || !Object.keys(content ?? {}).length;

/** The id of the message that the event edits. */
export function editTargetOf({ content }: RawEvent): string | undefined {
  const relation = content?.["m.relates_to"];
  return relation?.rel_type === "m.replace" ? relation.event_id : undefined;
}

/** The decrypted body, or a placeholder while the keys are missing. */
export async function decryptBody(state: ChatState, event: RawEvent, roomId: string): Promise<string> {
  const crypto = await ensureRoomCrypto(state, roomId);
  if (!crypto) return ENCRYPTED_PLACEHOLDER;
  state.events.decryptionCount.value = (state.events.decryptionCount.value + 1) % DECRYPTIONS_PER_SLICE;
  if (!state.events.decryptionCount.value) await yieldToEventLoop();
  try {
    return (await crypto.decryptEvent(event)).body;
  } catch (error) {
    console.warn("[chat-store] message not decrypted yet:", event.event_id, error);
    return ENCRYPTED_PLACEHOLDER;
  }
}

function mediaType(msgtype: string, file?: FileInfo): MessageType {
  switch (msgtype) {
    case "m.image":
      return "image";
    case "m.audio":
      return "audio";
    case "m.video":
      return file?.videoNote ? "videoCircle" : "video";
    default: {
      const type = file ? messageTypeFromMime(file.type) : "file";
      return type === "audio" ? "file" : type; // music, not a voice message
    }
  }
}

async function readContent(
  state: ChatState,
  event: RawEvent,
  content: Content,
  roomId: string,
): Promise<MessageContent> {
  const body = text(content.body);
  const sender = addressFromMatrixId(event.sender ?? "");
  switch (content.msgtype) {
    case "m.encrypted":
      return readMessageText(await decryptBody(state, event, roomId), sender);
    case "m.notice": {
      const transferInfo = readTransfer({ ...content, amount: inCoins(content.amount), message: body }, sender);
      return transferInfo
        ? { type: "transfer", content: transferCaption(transferInfo), transferInfo }
        : { type: "text", content: body };
    }
    case "m.image":
    case "m.audio":
    case "m.video":
    case "m.file": {
      const fileInfo = parseFileInfo(content, content.msgtype);
      return { type: mediaType(content.msgtype, fileInfo), content: fileInfo?.name ?? body, fileInfo };
    }
    default:
      return readMessageText(body, sender);
  }
}

/** The event has only the id of the quoted message. `addKnownQuotes` adds the rest. */
function quoteOf(content: Content): Pick<MessageDetails, "replyTo"> {
  const relation = content["m.relates_to"];
  const id = relation?.["m.in_reply_to"]?.event_id ?? (relation?.rel_type === "m.reference" && relation.event_id);
  return typeof id === "string" && id ? { replyTo: { id, senderId: "", content: "", type: "text" } } : {};
}

function originOf({ forwarded_from: origin }: Content): Pick<MessageDetails, "forwardedFrom"> {
  const senderId = text(origin?.sender_id);
  const senderName = text(origin?.sender_name).slice(0, MAX_NAME_LENGTH);
  return senderId ? { forwardedFrom: { senderId, ...(senderName && { senderName }) } } : {};
}

function readPoll(content: Content): PollInfo {
  const poll: Content = content[POLL_START] ?? content;
  const answers: Content[] = Array.isArray(poll.answers) ? poll.answers.slice(0, MAX_ANSWERS) : [];
  const options = answers.map((answer) => ({
    id: text(answer?.id),
    text: (text(answer?.body) || text(answer?.["org.matrix.msc1767.text"])).slice(0, MAX_POLL_TEXT_LENGTH),
  }));
  const question = (text(poll.question?.body) || text(poll.question)).slice(0, MAX_POLL_TEXT_LENGTH);
  return { question, options: options.filter(({ id }) => isSafeKey(id)), votes: {} };
}

/** Undefined for events that are no message, such as edits. `nearby` are the other events of the same page of history. */
export async function readMessage(
  state: ChatState,
  event: RawEvent,
  roomId: string,
  nearby: RawEvent[] = [],
): Promise<DisplayMessage | undefined> {
  const base = {
    id: event.event_id ?? "",
    roomId,
    senderId: addressFromMatrixId(event.sender ?? ""),
    timestamp: event.origin_server_ts ?? 0,
    status: "sent",
  } as const;
  const deletedMessage = (): DisplayMessage | undefined =>
    isRemovedWithoutTrace(event) ? undefined : { ...base, type: "text", content: "", deleted: true };
  const content = event.content ?? {};
  switch (event.type) {
    case "m.room.message": {
      if (isRedacted(event)) return deletedMessage();
      if (editTargetOf(event)) return undefined;
      const details = { ...quoteOf(content), ...originOf(content) };
      const own = await readContent(state, event, content, roomId);
      // it may have been redacted during decryption
      return isRedacted(event) ? deletedMessage() : { ...base, ...details, ...own };
    }
    case POLL_START: {
      if (isRedacted(event)) return deletedMessage();
      const pollInfo = readPoll(content);
      return { ...base, type: "poll", content: pollInfo.question, pollInfo };
    }
    case "m.call.hangup": {
      const invitation = isRedacted(event) ? undefined : await findInvitation(state, event, roomId, nearby);
      return invitation && callMessageFrom(event, roomId, invitation);
    }
    default:
      return buildSystemMessage(state, event, roomId);
  }
}

/** Adds what the database needs of the event. */
export function toIncoming(message: DisplayMessage, event: RawEvent): IncomingMessage {
  const isUndecrypted = message.content === ENCRYPTED_PLACEHOLDER && event.content?.msgtype === "m.encrypted";
  return {
    ...objectOmit(message, ["id", "status", "_key", "edited", "uploadProgress", "decryptionStatus"]),
    eventId: message.id,
    clientId: event.unsigned?.transaction_id,
    noPreview: !!event.content?.no_preview,
    ...(isUndecrypted && { encryptedRaw: event }),
  };
}
