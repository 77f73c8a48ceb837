/**
 * What the client has beyond the last messages of the rooms, after a start or a break in the connection: it came before
 * anybody listened. Of each room the newest message is stored; the others follow when the room comes into sight.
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

const ROOMS_AT_ONCE = 100;
const AGAIN_MS = 3000;
/** As many as a screen shows. For more, the platform would be asked for the keys of everybody at once. */
const DECRYPTED_ROOMS = 20;
/** However long their keys take, the others wait no longer. */
const DECRYPTING_MS = 1000;

/** The time of the room's last message, as far as it is stored. */
function lastTimeOf(state: ChatState, roomId: string): number {
  const row = roomOf(state, roomId);
  const known = row && !isFromPush(row) ? (row.lastMessageTimestamp ?? 0) : 0;
  return Math.max(known, clearedAtOf(state, roomId));
}

async function newestMissed(chat: ChatState, room: Room): Promise<IncomingMessage | undefined> {
  const { roomId } = room;
  const state = { ...chat, hcrypto: shallowRef(null) }; // it is decrypted later
  const since = lastTimeOf(state, roomId);
  const events = liveTimelineEvents(room).map(rawEventOf);
  for (const event of events.toReversed()) {
    if ((event.origin_server_ts ?? 0) <= since) return undefined;
    if (!event.event_id || event.event_id.startsWith("~")) continue;
    // only the server knows who has rung: it is asked when the room is opened
    if (event.type === "m.call.hangup" && !events.some(isInvitationTo(event))) continue;
    const message = await readMessage(state, event, roomId).catch((error: unknown) =>
      console.warn("[chat-store] event could not be read:", event.event_id, error),
    );
    if (message) return { ...toIncoming(message, event), isDecryptionDeferred: true };
  }
  return undefined;
}

/**
 * The sync brings only the last few events of a room. Where all of them are reactions, votes or edits, what was said last lies
 * before them, and only the server has it.
 */
export async function fetchHiddenLastMessage(state: ChatState, room: Room): Promise<void> {
  const { roomId } = room;
  const [first] = liveTimelineEvents(room);
  const isBeginning = !room.getLiveTimeline().getPaginationToken("b" as Direction.Backward);
  if (!first || isBeginning || first.getTs() <= lastTimeOf(state, roomId) || (await newestMissed(state, room))) return;
  await retryWhileUnavailable(() => fetchRecentMessages(state, roomId), state.closeSignal).catch((error: unknown) => {
    if (!state.closeSignal.aborted) console.warn("[chat-store] last message not loaded:", roomId, error);
  });
}

/** Somebody may have edited or deleted the last message, or reacted to it, before anybody listened. */
async function takeChangesOfLast(
  state: ChatState,
  room: Room,
  isDecrypted: boolean,
  missed?: IncomingMessage,
): Promise<void> {
  const { roomId } = room;
  const row = roomOf(state, roomId); // a missed message comes into it a little later
  const lastId = missed?.eventId ?? row?.lastMessageEventId;
  if (!lastId || (missed ? missed.deleted : row?.lastMessagePreview === DELETED_PREVIEW)) return;
  for (const event of liveTimelineEvents(room).map(rawEventOf)) {
    const redaction: RawEvent | undefined =
      event.event_id === lastId && isRedacted(event) ? event.unsigned?.redacted_because : event;
    if (redaction?.type === "m.room.redaction" && (redaction !== event || redactedIdOf(event) === lastId))
      return await applyRedaction(state, roomId, lastId, redaction);
    const isChange = event.content?.["m.relates_to"]?.event_id === lastId;
    if (isChange && (isDecrypted || !editTargetOf(event))) await applyChange(state, event, roomId);
  }
}

/** The keys may take long. */
async function completeLast(
  state: ChatState,
  room: Room,
  isDecrypted: boolean,
  missed?: IncomingMessage,
): Promise<void> {
  const kit = state.chatDbKitRef.value;
  try {
    // a page that closed, or another tab, may have stored the last one without decrypting it
    const isWaiting = missed
      ? missed.encryptedRaw
      : roomOf(state, room.roomId)?.lastMessageDecryptionStatus === "pending";
    if (isDecrypted && isWaiting && !(missed && (await kit?.decryptionWorker.decryptMessageNow(missed.eventId))))
      kit?.retryRoomDecryption(room.roomId);
    await takeChangesOfLast(state, room, isDecrypted, missed);
    if (isDecrypted && !missed) await fetchHiddenLastMessage(state, room);
  } catch (error) {
    if (state.closeSignal.aborted) return;
    console.warn("[chat-store] last message not complete:", room.roomId, error);
    if (isQuotaError(error)) retryMissedMessages(state, [room]);
  }
}

/** Resolves when the rooms have their last messages, decrypted or not. */
export async function storeMissedMessages(state: ChatState, rooms: readonly Room[]): Promise<void> {
  const kit = state.chatDbKitRef.value;
  if (!kit) return;
  const latestFirst = rooms.toSorted((a, b) => newestTimeIn(b) - newestTimeIn(a));
  const areKeysKnown = ({ roomId }: Room) => !!state.hcrypto.value?.rooms.has(roomId);
  for (let start = 0, end = DECRYPTED_ROOMS; start < latestFirst.length; start = end, end += ROOMS_AT_ONCE) {
    if (start) await yieldToEventLoop();
    const some = latestFirst.slice(start, end);
    const missed = await Promise.all(some.map((room) => newestMissed(state, room)));
    try {
      await kit.eventWriter.writeMessages(missed.filter((message) => message !== undefined));
    } catch (error) {
      retryMissedMessages(state, latestFirst.slice(start));
      throw error;
    }
    const completing = some.map((room, i) => {
      const isDecrypted = start + i < DECRYPTED_ROOMS || areKeysKnown(room);
      const completed = completeLast(state, room, isDecrypted, missed[i]);
      return missed[i] && completed; // where nothing was missed, the server may have to be asked first
    });
    if (start) continue;
    // these are in sight: what is said there does not wait until hundreds of others are stored
    const showing = Promise.race([Promise.all(completing), sleep(DECRYPTING_MS)]).then(() => showChangedRows(state));
    if (latestFirst.length - end > ROOMS_AT_ONCE) await showing;
  }
}

/** The device was short of storage, maybe for a moment; the client still has what it told. */
export function retryMissedMessages(state: ChatState, rooms: readonly Room[]): void {
  const { roomsWithUnstoredMessages } = state.rooms;
  for (const room of rooms) roomsWithUnstoredMessages.add(room);
  if (state.timers.isRunning("unstored last messages")) return;
  state.timers.start("unstored last messages", AGAIN_MS, () => {
    const again = [...roomsWithUnstoredMessages];
    roomsWithUnstoredMessages.clear();
    storeMissedMessages(state, again).catch(() => {}); // it comes back here
  });
}
