/**
 * Clears a room's history up to a time, for this account on all its devices. That time is the one of the newest known event,
 * not the clock's: if the clock is fast, messages that arrive later would be cleared, too.
 */
import type { MatrixEvent, Room } from "matrix-js-sdk";
import { CLEAR_TYPE, clampToNow, serverNow } from "#entities/chat/matrix/index";
import { newestTimeIn } from "../clientRoom";
import { roomOf } from "../rooms/roomMirror";
import type { ChatState } from "../state";

const RETRY_MS = 30_000;

/** Messages up to this time are not shown. 0 if the room was never cleared. */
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

/** `upTo` is given if some time has passed since the user asked for it. */
export async function clearHistory(state: ChatState, roomId: string, upTo?: number): Promise<void> {
  await state.chatDbKitRef.value?.eventWriter.flushWriteBuffer();
  const clearedAt = clampToNow(upTo ?? (await newestKnownTime(state, roomId)));
  if (!clearedAt) return; // the room is empty
  await applyClearedAt(state, roomId, clearedAt);
  await sendClearedAt(state, roomId);
}

/**
 * Sends the time to the other devices as account data, and retries until the server has it. After a restart,
 * `syncClearedFromMatrix` does that.
 */
export async function sendClearedAt(state: ChatState, roomId: string): Promise<void> {
  const { service } = state;
  const clearedAt = clearedAtOf(state, roomId);
  /** Another device may have cleared the room up to a later time since the last sync. */
  const latest = ({ cleared_at_ts: sent }: { cleared_at_ts?: unknown }) => {
    const isLater = typeof sent === "number" && sent > clearedAt && sent === clampToNow(sent);
    return { cleared_at_ts: isLater ? sent : clearedAt };
  };
  try {
    // without a request before it, since the user may close the page
    if (service.isUpToDate()) await service.setRoomAccountData(roomId, CLEAR_TYPE, { cleared_at_ts: clearedAt });
    else await service.changeAccountData(CLEAR_TYPE, latest, roomId);
  } catch (error) {
    console.warn("[chat-store] clearHistory: failed to set account_data, continuing with local-only clear:", error);
    state.timers.start(`send cleared time ${roomId}`, RETRY_MS, () => void sendClearedAt(state, roomId));
  }
}

/**
 * Has the other devices delete the messages, too, when the user deletes a chat. They receive it only while the account is in the
 * room, and act on it once it has left, since the server may refuse that.
 */
export function sendDeletion(state: ChatState, roomId: string, upTo: number): void {
  state.service
    .setRoomAccountData(roomId, CLEAR_TYPE, { cleared_at_ts: clearedAtOf(state, roomId), deleted_up_to: upTo })
    .catch((error: unknown) => console.warn("[chat-store] deletion not sent to other devices:", error));
}

/**
 * Deletes the messages up to `clearedAt` on this device. Does nothing if they were cleared up to a later time already, unless that
 * time lies in the future. With `isRemote`, another device has cleared the room, and this device keeps its unsent messages.
 */
async function applyClearedAt(state: ChatState, roomId: string, clearedAt: number, isRemote = false): Promise<void> {
  const kit = state.chatDbKitRef.value;
  const before = clearedAtOf(state, roomId);
  if (!kit || (clearedAt <= before && before === clampToNow(before))) return;
  if (isRemote) await kit.messages.moveUnsentAfter(roomId, clearedAt);
  kit.eventWriter.setClearedAtTs(roomId, clearedAt);
  // in one step: the list of chats would miss a message that is stored in between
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
function correctClearedAt(state: ChatState, roomId: string, newest: number): void {
  const { service, timers } = state;
  const key = `cleared time in the future ${roomId}`;
  if (timers.isRunning(key)) return;
  timers.start(key, RETRY_MS, () => {
    const room = service.getRoom(roomId);
    const cleared = room?.getAccountData(CLEAR_TYPE);
    if (cleared) void handleRoomAccountData(state, cleared, room!, newest); // `newest` keeps messages that have arrived since
  });
  if (!service.isUpToDate()) return; // the value may have been corrected since the last sync
  service
    .setRoomAccountData(roomId, CLEAR_TYPE, { cleared_at_ts: newest })
    .catch((error: unknown) => console.warn("[chat-store] cleared time not corrected:", roomId, error));
}

/** Clears the room if another device did. Never throws. Also called when a room is opened, with the data that the client holds. */
export async function handleRoomAccountData(
  state: ChatState,
  event: Pick<MatrixEvent, "getType" | "getContent">,
  { roomId }: Pick<Room, "roomId">,
  newest = newestTimeIn(state.service.getRoom(roomId)),
): Promise<void> {
  if (event.getType() !== CLEAR_TYPE) return;
  const clearedAt: unknown = event.getContent().cleared_at_ts;
  if (typeof clearedAt !== "number") return;
  if (clearedAt > Math.max(serverNow(), newest)) return correctClearedAt(state, roomId, newest);
  await applyRemoteClearing(state, roomId, clearedAt);
}

const applyRemoteClearing = (state: ChatState, roomId: string, clearedAt: number): Promise<void> =>
  applyClearedAt(state, roomId, clearedAt, true).catch((error: unknown) =>
    console.warn("[chat-store] history not cleared:", roomId, error),
  );

/** For a room that another device has left: deletes the messages if it was deleting the chat. Never throws. */
export async function clearIfDeletedElsewhere(state: ChatState, roomId: string): Promise<void> {
  const deletedUpTo = state.service.getRoom(roomId)?.getAccountData(CLEAR_TYPE)?.getContent().deleted_up_to;
  if (typeof deletedUpTo === "number") await applyRemoteClearing(state, roomId, clampToNow(deletedUpTo));
}

/**
 * After a start: clears rooms that other devices have cleared since, which the first sync brings before the chat listens to
 * events. Sends times that could not be sent without a connection.
 */
export async function syncClearedFromMatrix(state: ChatState, rooms: Room[]): Promise<void> {
  for (const room of rooms) {
    const cleared = room.getAccountData(CLEAR_TYPE);
    if (cleared) await handleRoomAccountData(state, cleared, room);
    if (clearedAtOf(state, room.roomId) > (Number(cleared?.getContent().cleared_at_ts) || 0))
      void sendClearedAt(state, room.roomId);
  }
}
