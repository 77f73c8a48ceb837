/**
 * Clearing a room's history: everything up to a time is gone for this account, on all its devices. That time is the
 * newest known event's, not the clock's: a fast clock would swallow messages still to come.
 */
import type { MatrixEvent, Room } from "matrix-js-sdk";
import { CLEAR_TYPE, clampToNow, serverNow } from "#entities/chat/matrix/index";
import { newestTimeIn } from "../clientRoom";
import { roomOf } from "../rooms/roomMirror";
import type { ChatState } from "../state";

const TELL_AGAIN_MS = 30_000;

/** Up to this time nothing of the room is shown. */
export const clearedAtOf = (state: ChatState, roomId: string): number =>
  state.chatDbKitRef.value?.eventWriter.getClearedAtTs(roomId) ?? 0;

async function newestKnownTime(state: ChatState, roomId: string): Promise<number> {
  const [stored] = (await state.chatDbKitRef.value?.messages.getMessages(roomId, 1)) ?? [];
  return Math.max(
    newestTimeIn(state.service.getRoom(roomId)),
    stored?.timestamp ?? 0,
    roomOf(state, roomId)?.lastMessageTimestamp ?? 0,
  );
}

/** `upTo` is given when the user has asked for it a while ago. */
export async function clearHistory(state: ChatState, roomId: string, upTo?: number): Promise<void> {
  await state.chatDbKitRef.value?.eventWriter.flushWriteBuffer();
  const clearedAt = clampToNow(upTo ?? (await newestKnownTime(state, roomId)));
  if (!clearedAt) return; // there was nothing
  await applyClearedAt(state, roomId, clearedAt);
  await sendClearedAt(state, roomId);
}

/**
 * Tries until the server knows; after a restart the first refresh of the rooms goes on with it. Another device may have cleared
 * more by then.
 */
export async function sendClearedAt(state: ChatState, roomId: string): Promise<void> {
  try {
    await state.service.setRoomAccountData(roomId, CLEAR_TYPE, { cleared_at_ts: clearedAtOf(state, roomId) });
  } catch (error) {
    console.warn("[chat-store] clearHistory: failed to set account_data, continuing with local-only clear:", error);
    state.timers.start(`tell cleared ${roomId}`, TELL_AGAIN_MS, () => void sendClearedAt(state, roomId));
  }
}

/**
 * The user's other devices are to keep nothing of a chat that is being deleted. They hear of that only as long as the account is in it,
 * and do it once it has left: the server may refuse.
 */
export function sendDeletion(state: ChatState, roomId: string, upTo: number): void {
  state.service
    .setRoomAccountData(roomId, CLEAR_TYPE, { cleared_at_ts: clearedAtOf(state, roomId), deleted_up_to: upTo })
    .catch((error: unknown) => console.warn("[chat-store] other devices not told of the deletion:", error));
}

/**
 * Clears here what was cleared up to that time, on whichever device. Times only move forwards, except from one to come. What waits
 * here to be sent was not there to be cleared `elsewhere`.
 */
async function applyClearedAt(state: ChatState, roomId: string, clearedAt: number, elsewhere = false): Promise<void> {
  const kit = state.chatDbKitRef.value;
  const before = clearedAtOf(state, roomId);
  if (!kit || (clearedAt <= before && before === clampToNow(before))) return;
  if (elsewhere) await kit.messages.moveUnsentAfter(roomId, clearedAt);
  kit.eventWriter.setClearedAtTs(roomId, clearedAt);
  // at once: a message that came in between would be missing in the list
  await kit.db.changeMessages(async () => {
    const [newest] = await kit.messages.getMessages(roomId, 1, undefined, clearedAt);
    if (newest) {
      await kit.rooms.updateRoom(roomId, { clearedAtTs: clearedAt });
      await kit.rooms.updateLastMessage(newest, true);
    } else await kit.rooms.clearHistory(roomId, clearedAt);
  });
  await kit.messages.purgeBeforeTimestamp(roomId, clearedAt);
}

/**
 * Corrects a clearing time in the future, which would hide all messages until then: the account data gets the time of
 * the newest event instead. This device clears its history only when it receives the corrected value, or it would clear
 * again and again until the server has stored it.
 */
function putRight(state: ChatState, roomId: string, newest: number): void {
  const { service, timers } = state;
  const key = `cleared time to come ${roomId}`;
  if (timers.isRunning(key)) return;
  timers.start(key, TELL_AGAIN_MS, () => {
    const room = service.getRoom(roomId);
    const cleared = room?.getAccountData(CLEAR_TYPE);
    if (cleared) void handleRoomAccountData(state, cleared, room!, newest); // what has come since was not there to be cleared
  });
  if (!service.isUpToDate()) return; // what the client remembers may have been put right since
  service
    .setRoomAccountData(roomId, CLEAR_TYPE, { cleared_at_ts: newest })
    .catch((error: unknown) => console.warn("[chat-store] cleared time not put right:", roomId, error));
}

/** Another device cleared the room. Also called with what the client knows when a room is opened. Never fails. */
export async function handleRoomAccountData(
  state: ChatState,
  event: Pick<MatrixEvent, "getType" | "getContent">,
  { roomId }: Pick<Room, "roomId">,
  newest = newestTimeIn(state.service.getRoom(roomId)),
): Promise<void> {
  if (event.getType() !== CLEAR_TYPE) return;
  const told: unknown = event.getContent().cleared_at_ts;
  if (typeof told !== "number") return;
  if (told > Math.max(serverNow(), newest)) return putRight(state, roomId, newest);
  await clearLikeOthers(state, roomId, told);
}

const clearLikeOthers = (state: ChatState, roomId: string, clearedAt: number): Promise<void> =>
  applyClearedAt(state, roomId, clearedAt, true).catch((error: unknown) =>
    console.warn("[chat-store] history not cleared here:", roomId, error),
  );

/** Another device has left the room. If it was deleting the chat, it has told so before. Never fails. */
export async function clearIfDeletedElsewhere(state: ChatState, roomId: string): Promise<void> {
  const told = state.service.getRoom(roomId)?.getAccountData(CLEAR_TYPE)?.getContent().deleted_up_to;
  if (typeof told === "number") await clearLikeOthers(state, roomId, clampToNow(told));
}

/**
 * What was cleared elsewhere while this device was away comes with the first sync, before events are listened to. What was
 * cleared here without a connection is told to the others.
 */
export async function syncClearedFromMatrix(state: ChatState, rooms: Room[]): Promise<void> {
  for (const room of rooms) {
    const cleared = room.getAccountData(CLEAR_TYPE);
    if (cleared) await handleRoomAccountData(state, cleared, room);
    if (clearedAtOf(state, room.roomId) > (Number(cleared?.getContent().cleared_at_ts) || 0))
      void sendClearedAt(state, room.roomId);
  }
}
