/** Stores events that change a message: edits, reactions, votes and the end of a poll. Each may arrive before its message. */
import {
  resolveEditBody,
  withoutEditMark,
  type EventWriter,
  type IncomingEdit,
  type IncomingReaction,
} from "#entities/chat/db/index";
import { addressFromMatrixId, textUpdate } from "#entities/chat/messages/index";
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

/** The new text of the edited message. */
async function readEditedText(state: ChatState, event: RawEvent, roomId: string): Promise<string> {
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

/** Applies the latest edit, which the server sends as a part of the message's event. */
async function withLatestEdit(
  state: ChatState,
  event: RawEvent,
  message: DisplayMessage | undefined,
): Promise<DisplayMessage | undefined> {
  const latest = latestEditOf(event);
  if (!message || !latest || message.deleted) return message;
  const content = await readEditedText(state, latest, message.roomId);
  return content === ENCRYPTED_PLACEHOLDER ? message : { ...message, ...textUpdate(content, message), edited: true };
}

/** Loads a single message from the server. */
export async function fetchMessage(state: ChatState, roomId: string, id: string): Promise<DisplayMessage | undefined> {
  const event = (await state.service.fetchRoomEvent(roomId, id)) as RawEvent | null;
  return event ? withLatestEdit(state, event, await readMessage(state, event, roomId)) : undefined;
}

/** Writes a change that is read and decrypted already. */
type Write = () => Promise<void> | undefined;

/** Returns the edit, so that several are written at once. */
async function readEdit({ state, event, roomId, targetId, senderAddress }: Change): Promise<IncomingEdit | undefined> {
  const newContent = await readEditedText(state, event, roomId);
  if (isRedacted(event)) return undefined;
  const editTs = event.origin_server_ts;
  return { targetEventId: targetId, senderAddress, newContent, editTs, encryptedRaw: event };
}

/** Undefined if the event is no reaction. */
export function reactionOf(state: ChatState, event: RawEvent, roomId: string): IncomingReaction | undefined {
  const { key: emoji, event_id: targetEventId } = (event.content?.["m.relates_to"] ?? {}) as Record<string, unknown>;
  if (event.type !== "m.reaction" || !event.event_id || isRedacted(event)) return undefined;
  if (typeof emoji !== "string" || typeof targetEventId !== "string") return undefined;
  const senderAddress = addressFromMatrixId(event.sender ?? "");
  const isMine = senderAddress === state.accountAddress.value; // known without a client, too
  return { roomId, eventId: event.event_id, targetEventId, emoji, senderAddress, isMine };
}

/** Passes the reaction on itself, unlike the `read…` functions, since the event writer collects reactions. */
async function writeReaction({ state, event, roomId, writer }: Change): Promise<undefined> {
  const reaction = reactionOf(state, event, roomId);
  if (reaction) await writer?.writeReaction(reaction);
}

function readVote({ state, event, roomId, targetId, senderAddress, writer }: Change): Write | undefined {
  const { answers } = event.content?.[POLL_RESPONSE] ?? event.content ?? {};
  const optionId: unknown = Array.isArray(answers) ? answers[0] : undefined;
  if (typeof optionId !== "string") return undefined;
  const vote = {
    roomId,
    pollEventId: targetId,
    voter: senderAddress,
    optionId,
    isMine: senderAddress === state.accountAddress.value,
    votedAt: event.origin_server_ts,
  };
  return () => writer?.writeVote(vote);
}

const readPollEnd =
  ({ roomId, targetId, senderAddress, writer }: Change): Write =>
  () =>
    writer?.writePollEnd(targetId, senderAddress, roomId);

function readerOf(event: RawEvent) {
  if (event.type === "m.reaction") return writeReaction;
  if (event.type === POLL_RESPONSE) return readVote;
  if (event.type === POLL_END) return readPollEnd;
  return event.type === "m.room.message" && editTargetOf(event) ? readEdit : undefined;
}

export const changesAnotherMessage = (event: RawEvent): boolean => !!readerOf(event);

async function readChange(
  state: ChatState,
  event: RawEvent,
  roomId: string,
): Promise<Write | IncomingEdit | undefined> {
  const targetId: unknown = event.content?.["m.relates_to"]?.event_id;
  if (typeof targetId !== "string" || isRedacted(event)) return undefined;
  const senderAddress = addressFromMatrixId(event.sender ?? "");
  const writer = state.chatDbKitRef.value?.eventWriter;
  return await readerOf(event)?.({ state, event, roomId, targetId, senderAddress, writer });
}

export async function applyChange(state: ChatState, event: RawEvent, roomId: string): Promise<void> {
  const change = await readChange(state, event, roomId);
  if (typeof change === "function") await change();
  else if (change) await state.chatDbKitRef.value?.eventWriter.writeEdit(roomId, change);
}

/** For a page of history. Written in one step, since the views read their data again after each. */
export async function applyChanges(state: ChatState, events: readonly RawEvent[], roomId: string): Promise<void> {
  const read = await Promise.all(events.map((event) => readChange(state, event, roomId)));
  const writes = read.filter((change) => typeof change === "function");
  const edits = read.filter((change) => typeof change === "object");
  const kit = state.chatDbKitRef.value;
  if (!kit || !(writes.length + edits.length)) return;
  await kit.db.changeMessages(async () => {
    await kit.eventWriter.writeEdits(roomId, edits);
    for (const write of writes) await write();
  });
}
