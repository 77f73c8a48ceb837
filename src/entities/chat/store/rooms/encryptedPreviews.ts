/** Makes encrypted last messages readable in the room list, a few rooms at a time. */
import type { Room } from "matrix-js-sdk";
import { isCryptoWorkerAvailable } from "#entities/chat/crypto/index";
import { transferPreview } from "#entities/chat/db/index";
import { ENCRYPTED_PLACEHOLDER } from "#entities/chat/types";
import { yieldToEventLoop } from "#shared/lib/eventLoop";
import { withLatestEdit } from "../events/changedMessages";
import { readMessage } from "../events/eventMessage";
import { changeRoom, roomOf } from "./roomIndex";
import type { ChatState } from "../state";

const ROOMS_PER_PASS = 20;
const ROOMS_AT_ONCE = 5;
const MAX_ATTEMPTS = 3;
const ATTEMPT_PAUSE_MS = 10_000;

function isCandidate(state: ChatState, { roomId }: Room): boolean {
  const lastMessage = roomOf(state, roomId)?.lastMessage;
  if (lastMessage?.content !== ENCRYPTED_PLACEHOLDER) return false;
  if (state.decryptedPreviews.get(roomId)?.eventId === lastMessage.id) return false;
  const attempts = state.previewDecryptAttempts.get(roomId);
  return !attempts || (attempts.count < MAX_ATTEMPTS && Date.now() - attempts.lastAttempt >= ATTEMPT_PAUSE_MS);
}

async function decryptPreview(state: ChatState, room: Room): Promise<void> {
  const { roomId } = room;
  const shown = () => roomOf(state, roomId)?.lastMessage;
  const event = room.findEventById(shown()?.id ?? "")?.event;
  const message = event && (await withLatestEdit(state, event, await readMessage(state, event, roomId)));
  if (!message) return;
  const { id: eventId, content, type, senderId, timestamp, transferInfo } = message;
  if (content === ENCRYPTED_PLACEHOLDER) {
    const count = (state.previewDecryptAttempts.get(roomId)?.count ?? 0) + 1;
    state.previewDecryptAttempts.set(roomId, { count, lastAttempt: Date.now() });
    return;
  }
  const current = shown();
  // it may have been edited or deleted meanwhile
  if (message.deleted || current?.id !== eventId || current.content !== ENCRYPTED_PLACEHOLDER) return;
  const text = transferInfo ? transferPreview(transferInfo) : content; // as the rows of stored messages have it
  state.decryptedPreviews.set(roomId, { eventId, text });
  changeRoom(state, roomId, { lastMessage: { ...current, content: text, type } });
  const kit = state.chatDbKitRef.value;
  const stored =
    (await kit?.messages.getByEventId(eventId)) ??
    (await kit?.messages.getByClientId(event.unsigned?.transaction_id ?? ""));
  // a stored message has brought its row up to date itself, and own ones written since may stand there by now
  if (stored?.decryptionStatus === "ok") return;
  await kit?.rooms.updateLastMessage(roomId, {
    preview: text,
    type,
    eventId,
    senderId,
    timestamp,
  });
}

/** Takes the next 20 of the rooms that need it, so that a few hopeless ones do not hold up the others. */
export async function decryptRoomPreviews(state: ChatState, rooms: Room[]): Promise<void> {
  const candidates = rooms.filter((room) => isCandidate(state, room));
  if (!candidates.length) return;
  const start = candidates.length > ROOMS_PER_PASS ? state.previewRotation.value % candidates.length : 0;
  const chosen = [...candidates.slice(start), ...candidates.slice(0, start)].slice(0, ROOMS_PER_PASS);
  if (candidates.length > ROOMS_PER_PASS) state.previewRotation.value = (start + ROOMS_PER_PASS) % candidates.length;
  const size = isCryptoWorkerAvailable() ? ROOMS_AT_ONCE : 1;
  for (let i = 0; i < chosen.length; i += size) {
    if (i) await yieldToEventLoop();
    const tried = chosen.slice(i, i + size).map((room) => decryptPreview(state, room));
    for (const { reason } of (await Promise.allSettled(tried)).filter((result) => result.status === "rejected"))
      console.warn("[chat-store] preview not decrypted:", reason);
  }
}

export function retryEncryptedPreviews(state: ChatState): void {
  state.previewDecryptAttempts.clear();
  if (state.service.isReady()) void decryptRoomPreviews(state, state.service.getRooms());
}
