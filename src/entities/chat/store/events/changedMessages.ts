/** Events that change a message: edits, reactions, votes and the end of a poll. Each may come before its message. */
import { resolveEditBody, withoutEditMark, type EventWriter } from "#entities/chat/db/index";
import { addressFromMatrixId } from "#entities/chat/messages/index";
import { ENCRYPTED_PLACEHOLDER, type DisplayMessage } from "#entities/chat/types";
import { latestEditOf, type RawEvent } from "../clientRoom";
import { decryptBody, editTargetOf, isRedacted, readMessage } from "./eventMessage";
import type { ChatState } from "../state";

const POLL_RESPONSE = "org.matrix.msc3381.poll.response";
const POLL_END = "org.matrix.msc3381.poll.end";

interface Change {
  state: ChatState;
  event: RawEvent;
  roomId: string;
  /** The message that it changes. */
  targetId: string;
  senderAddress: string;
  writer?: EventWriter;
}

/** The text that an edit gives its message. */
async function readEdit(state: ChatState, event: RawEvent, roomId: string): Promise<string> {
  const content = event.content ?? {};
  const text = await resolveEditBody({
    raw: event,
    content,
    newContent: content["m.new_content"],
    decryptEvent: async () => ({ body: await decryptBody(state, event, roomId) }),
    encryptedPlaceholder: ENCRYPTED_PLACEHOLDER,
  });
  return withoutEditMark(text);
}

/** The message with the text of the edit that the server tells of together with its event. */
export async function withLatestEdit(
  state: ChatState,
  event: RawEvent,
  message: DisplayMessage | undefined,
): Promise<DisplayMessage | undefined> {
  const latest = latestEditOf(event);
  if (!message || !latest || message.deleted) return message;
  const content = await readEdit(state, latest, message.roomId);
  return content === ENCRYPTED_PLACEHOLDER ? message : { ...message, content, edited: true };
}

/** One message as the server has it. */
export async function fetchMessage(state: ChatState, roomId: string, id: string): Promise<DisplayMessage | undefined> {
  const event = (await state.service.fetchRoomEvent(roomId, id)) as RawEvent | null;
  return event ? withLatestEdit(state, event, await readMessage(state, event, roomId)) : undefined;
}

async function edit({ state, event, roomId, targetId, senderAddress, writer }: Change): Promise<void> {
  const newContent = await readEdit(state, event, roomId);
  if (isRedacted(event)) return;
  const editTs = event.origin_server_ts;
  await writer?.writeEdit(roomId, {
    targetEventId: targetId,
    senderAddress,
    newContent,
    editTs,
    encryptedRaw: event,
  });
}

async function react({ state, event, roomId, targetId, senderAddress, writer }: Change): Promise<void> {
  const emoji: unknown = event.content?.["m.relates_to"]?.key;
  if (typeof emoji !== "string" || !event.event_id) return;
  const isMine = state.service.isMe(event.sender ?? "");
  const reaction = { roomId, eventId: event.event_id, targetEventId: targetId, emoji, senderAddress, isMine };
  await writer?.writeReaction(reaction);
}

async function vote({ state, event, roomId, targetId, senderAddress, writer }: Change): Promise<void> {
  const { answers } = event.content?.[POLL_RESPONSE] ?? event.content ?? {};
  const optionId: unknown = Array.isArray(answers) ? answers[0] : undefined;
  if (typeof optionId !== "string") return;
  const isMine = state.service.isMe(event.sender ?? "");
  const given = {
    roomId,
    pollEventId: targetId,
    voter: senderAddress,
    optionId,
    isMine,
    votedAt: event.origin_server_ts,
  };
  await writer?.writeVote(given);
}

async function endPoll({ roomId, targetId, senderAddress, writer }: Change): Promise<void> {
  await writer?.writePollEnd(targetId, senderAddress, roomId);
}

function applierOf(event: RawEvent) {
  if (event.type === "m.reaction") return react;
  if (event.type === POLL_RESPONSE) return vote;
  if (event.type === POLL_END) return endPoll;
  return event.type === "m.room.message" && editTargetOf(event) ? edit : undefined;
}

export const changesAnotherMessage = (event: RawEvent): boolean => !!applierOf(event);

export async function applyChange(state: ChatState, event: RawEvent, roomId: string): Promise<void> {
  const targetId: unknown = event.content?.["m.relates_to"]?.event_id;
  if (typeof targetId !== "string" || isRedacted(event)) return;
  const senderAddress = addressFromMatrixId(event.sender ?? "");
  const writer = state.chatDbKitRef.value?.eventWriter;
  await applierOf(event)?.({ state, event, roomId, targetId, senderAddress, writer });
}
