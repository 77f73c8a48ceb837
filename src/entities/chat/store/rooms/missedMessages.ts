/**
 * After a start or a broken connection, the client has messages that arrived before anything listened to its events. Only
 * the newest one of each room is stored here, for the room list. The others are loaded when the room is scrolled into view.
 */
import type { Direction, Room } from "matrix-js-sdk";
import { shallowRef } from "vue";
import { DELETED_PREVIEW, isFromPush, type IncomingMessage } from "#entities/chat/db/index";
import { retryWhileUnavailable } from "#entities/chat/matrix/index";
import { yieldToEventLoop } from "#shared/lib/async/eventLoop";
import { isQuotaError } from "#shared/lib/storage/fullStorage";
import { sleep } from "#shared/lib/async/timeout";
import { liveTimelineEvents, newestTimeIn, rawEventOf, type RawEvent } from "../clientRoom";
import { clearedAtOf } from "../conversation/clearedHistory";
import { fetchRecentMessages } from "../conversation/loadHistory";
import { isInvitationTo } from "../events/callInvitation";
import { applyChange } from "../events/changedMessages";
import { editTargetOf, isRedacted, readMessage, toIncoming } from "../events/eventMessage";
import { applyRedaction, redactedIdOf } from "../events/redactions";
import type { ChatState } from "../state";
import { roomOf } from "./roomMirror";
import { showChangedRows } from "./sortedRooms";

const ROOMS_PER_BATCH = 100;
const STORE_RETRY_MS = 3000;
/** As many as a screen shows. For more rooms, the keys of too many people would be requested at once. */
const DECRYPTED_ROOMS = 20;
/** The other rooms don't wait longer for the keys of the first ones. */
const DECRYPTION_TIMEOUT_MS = 1000;

/** The time of the last stored message, or of the clearing of the history. */
function lastStoredTimeOf(state: ChatState, roomId: string): number {
  const row = roomOf(state, roomId);
  const known = row && !isFromPush(row) ? (row.lastMessageTimestamp ?? 0) : 0;
  return Math.max(known, clearedAtOf(state, roomId));
}

async function newestMissedMessage(chat: ChatState, room: Room): Promise<IncomingMessage | undefined> {
  const { roomId } = room;
  const state = { ...chat, hcrypto: shallowRef(null) }; // without keys, so that nothing is decrypted yet
  const since = lastStoredTimeOf(state, roomId);
  const events = liveTimelineEvents(room).map(rawEventOf);
  for (const event of events.toReversed()) {
    if ((event.origin_server_ts ?? 0) <= since) return undefined;
    if (!event.event_id || event.event_id.startsWith("~")) continue;
    // a missed call whose invitation is not here has no caller: it is loaded from the server when the room is opened
    if (event.type === "m.call.hangup" && !events.some(isInvitationTo(event))) continue;
    const message = await readMessage(state, event, roomId).catch((error: unknown) =>
      console.warn("[chat-store] event could not be read:", event.event_id, error),
    );
    if (message) return { ...toIncoming(message, event), isDecryptionDeferred: true };
  }
  return undefined;
}

/**
 * A sync returns only the last few events of a room. If all of them are reactions, votes or edits, the last message is
 * older, and has to be fetched.
 */
export async function fetchHiddenLastMessage(state: ChatState, room: Room): Promise<void> {
  const { roomId } = room;
  const [first] = liveTimelineEvents(room);
  const isBeginning = !room.getLiveTimeline().getPaginationToken("b" as Direction.Backward);
  if (
    !first ||
    isBeginning ||
    first.getTs() <= lastStoredTimeOf(state, roomId) ||
    (await newestMissedMessage(state, room))
  )
    return;
  await retryWhileUnavailable(() => fetchRecentMessages(state, roomId), state.closeSignal).catch((error: unknown) => {
    if (!state.closeSignal.aborted) console.warn("[chat-store] last message not loaded:", roomId, error);
  });
}

/** The redaction of the message. If the client holds the message, its event contains the redaction. */
function redactionOf(messageId: string, event: RawEvent): RawEvent | undefined {
  if (event.event_id === messageId) return isRedacted(event) ? event.unsigned?.redacted_because : undefined;
  return event.type === "m.room.redaction" && redactedIdOf(event) === messageId ? event : undefined;
}

/**
 * Applies reactions to the last message, its edits and its deletion, if the client has received any in the meantime. Edits are left out
 * without `mayDecrypt`.
 */
async function applyMissedChanges(
  state: ChatState,
  room: Room,
  mayDecrypt: boolean,
  missed?: IncomingMessage,
): Promise<void> {
  const { roomId } = room;
  const row = roomOf(state, roomId); // a missed message gets into the row a little later
  const lastId = missed?.eventId ?? row?.lastMessageEventId;
  if (!lastId || (missed ? missed.deleted : row?.lastMessagePreview === DELETED_PREVIEW)) return;
  for (const event of liveTimelineEvents(room).map(rawEventOf)) {
    const redaction = redactionOf(lastId, event);
    if (redaction) return await applyRedaction(state, roomId, lastId, redaction);
    const isChange = event.content?.["m.relates_to"]?.event_id === lastId;
    if (isChange && (mayDecrypt || !editTargetOf(event))) await applyChange(state, event, roomId);
  }
}

/** Decrypts the last message, if `mayDecrypt` is set, and applies its changes. May wait long for keys. */
async function completeLastMessage(
  state: ChatState,
  room: Room,
  mayDecrypt: boolean,
  missed?: IncomingMessage,
): Promise<void> {
  const kit = state.chatDbKitRef.value;
  try {
    // another tab, or an earlier page, may have stored the message without decrypting it
    const isUndecrypted = missed
      ? missed.encryptedRaw
      : roomOf(state, room.roomId)?.lastMessageDecryptionStatus === "pending";
    if (mayDecrypt && isUndecrypted) {
      const isDecrypted = missed && (await kit?.decryptionWorker.decryptMessageNow(missed.eventId));
      if (!isDecrypted) kit?.retryRoomDecryption(room.roomId);
    }
    await applyMissedChanges(state, room, mayDecrypt, missed);
    if (mayDecrypt && !missed) await fetchHiddenLastMessage(state, room);
  } catch (error) {
    if (state.closeSignal.aborted) return;
    console.warn("[chat-store] last message not complete:", room.roomId, error);
    if (isQuotaError(error)) retryMissedMessages(state, [room]);
  }
}

/** Resolves once the last messages are stored, decrypted or not. */
export async function storeMissedMessages(state: ChatState, rooms: readonly Room[]): Promise<void> {
  const kit = state.chatDbKitRef.value;
  if (!kit) return;
  const latestFirst = rooms.toSorted((a, b) => newestTimeIn(b) - newestTimeIn(a));
  const areKeysKnown = ({ roomId }: Room) => !!state.hcrypto.value?.rooms.has(roomId);
  for (let start = 0, end = DECRYPTED_ROOMS; start < latestFirst.length; start = end, end += ROOMS_PER_BATCH) {
    if (start) await yieldToEventLoop();
    const batch = latestFirst.slice(start, end);
    const missed = await Promise.all(batch.map((room) => newestMissedMessage(state, room)));
    try {
      await kit.eventWriter.writeMessages(missed.filter((message) => message !== undefined));
    } catch (error) {
      retryMissedMessages(state, latestFirst.slice(start));
      throw error;
    }
    const completing = batch.map((room, i) => {
      const mayDecrypt = start + i < DECRYPTED_ROOMS || areKeysKnown(room);
      const completed = completeLastMessage(state, room, mayDecrypt, missed[i]);
      return missed[i] && completed; // without a missed message, this may wait for the server
    });
    if (start) continue;
    // the first batch is in view: its messages are shown before hundreds of other rooms are stored
    const showing = Promise.race([Promise.all(completing), sleep(DECRYPTION_TIMEOUT_MS)]).then(() =>
      showChangedRows(state),
    );
    if (latestFirst.length - end > ROOMS_PER_BATCH) await showing;
  }
}

/** For a full storage, which may have space again in a moment. The client still has the messages. */
export function retryMissedMessages(state: ChatState, rooms: readonly Room[]): void {
  const { roomsWithUnstoredMessages } = state.rooms;
  for (const room of rooms) roomsWithUnstoredMessages.add(room);
  if (state.timers.isRunning("unstored last messages")) return;
  state.timers.start("unstored last messages", STORE_RETRY_MS, () => {
    const retried = [...roomsWithUnstoredMessages];
    roomsWithUnstoredMessages.clear();
    storeMissedMessages(state, retried).catch(() => {}); // which has called this function again
  });
}
