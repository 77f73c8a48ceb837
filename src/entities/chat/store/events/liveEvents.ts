/** Live events of the rooms: from the Matrix client into the database, and to the user's notice. */
import type { MatrixEvent, Room } from "matrix-js-sdk";
import type { DisplayMessage } from "#entities/chat/types";
import { looksLikeHashName } from "#entities/chat/messages/index";
import { translate } from "#shared/i18n/index";
import { yieldToEventLoop } from "#shared/lib/async/eventLoop";
import { isNative } from "#shared/native/platform";
import { applyChange, changesAnotherMessage, reactionOf } from "./changedMessages";
import { rawEventOf, type RawEvent } from "../clientRoom";
import { awaitDisplayName } from "../people/displayNames";
import { editTargetOf, readMessage, toIncoming } from "./eventMessage";
import { notifyNewMessage, closeNotificationOfDeleted } from "./notifyNewMessage";
import { isAnyTabFocused } from "./focusedTab";
import { reinvitePeer } from "../members/peerWhoLeft";
import { isBlocked } from "../members/blockedPeople";
import { inviterOf } from "../members/joiningRooms";
import { reloadUnstored } from "../conversation/loadHistory";
import { loadPinnedMessages, updatePinned } from "../conversation/pinnedMessages";
import { applyRedaction, redactedIdOf } from "./redactions";
import { resolveQuotes } from "./replyQuotes";
import { formatPreview } from "../rooms/roomPreview";
import { roomOf } from "../rooms/roomMirror";
import { changeRoom } from "../rooms/writeRooms";
import type { ChatState } from "../state";
import { isStateEvent } from "./systemMessage";
import { countSoon } from "../reading/countingTurns";
import { receiptTimeOf } from "../reading/readUntil";

const AGAIN_MS = 3000;
const MAX_ATTEMPTS = 20;

let received = 0;
/** Room id to the newest message of which a notice has told, counted as they came. */
const lastTold = new Map<string, number>();

/** Never throws. Events of a room may finish in another order than they came: the views go by their times. */
export async function handleTimelineEvent(state: ChatState, event: MatrixEvent, roomId: string): Promise<void> {
  const raw = rawEventOf(event);
  if (!raw.event_id || raw.event_id.startsWith("~")) return; // not at the server yet
  noteRoomState(state, raw, roomId);
  const gaplessRooms = state.chatDbKitRef.value?.eventWriter.gaplessRooms;
  gaplessRooms?.markReceived(roomId, raw.event_id);
  await untilTaken(state, raw, roomId, async () => {
    if (changesAnotherMessage(raw)) {
      await applyChange(state, raw, roomId);
      await updatePinned(state, roomId, editTargetOf(raw));
      if (reactionOf(state, raw, roomId)) return; // it waits in a buffer, as messages do
    } else if ((await receiveMessage(state, raw, roomId)) || raw.type === "m.room.redaction") return;
    gaplessRooms?.confirmStored(roomId, [raw.event_id!]);
  });
}

/** The device may be short of storage for a moment, and an edit or a deletion comes but once. */
async function untilTaken(
  state: ChatState,
  event: RawEvent,
  roomId: string,
  take: () => Promise<void>,
  tries = MAX_ATTEMPTS,
): Promise<void> {
  try {
    await take();
  } catch (error) {
    if (state.closeSignal.aborted) return;
    console.warn("[chat-store] event not taken:", event.event_id, error);
    const again = () => void untilTaken(state, event, roomId, take, tries - 1);
    if (tries > 1) state.timers.start(`event ${event.event_id}`, AGAIN_MS, again);
    else reloadUnstored(state, roomId);
  }
}

export async function handleRedactionEvent(
  state: ChatState,
  event: MatrixEvent,
  { roomId }: Pick<Room, "roomId">,
): Promise<void> {
  const redaction = rawEventOf(event);
  const redactedId = redactedIdOf(redaction);
  if (!redactedId) return;
  closeNotificationOfDeleted(roomId, redactedId);
  await untilTaken(state, redaction, roomId, async () => {
    await applyRedaction(state, roomId, redactedId, redaction);
    state.chatDbKitRef.value?.eventWriter.gaplessRooms.confirmStored(roomId, [redaction.event_id!]);
  });
}

function noteRoomState(state: ChatState, event: RawEvent, roomId: string): void {
  const { type, content } = event;
  if (!isStateEvent(event)) return;
  if (type === "m.room.topic") changeRoom(state, roomId, { topic: String(content?.topic ?? "") });
  if (type === "m.room.pinned_events" && roomId === state.activeRoomId.value) void loadPinnedMessages(state, roomId);
}

/**
 * Own messages come back this way too: the database joins them with what is stored by their ids. Gives whether there was anything
 * to store.
 */
async function receiveMessage(state: ChatState, raw: RawEvent, roomId: string): Promise<boolean> {
  const kit = state.chatDbKitRef.value;
  const place = ++received;
  // after a start the client repeats the last minutes; and what was missed may be stored while its keys are loaded
  const isNews = !isSeen(state, roomId) && !(await kit?.messages.getByEventId(raw.event_id!));
  const read = await readMessage(state, raw, roomId);
  if (!read) return false;
  const [message] = await resolveQuotes(state, [read]);
  const isOfOthers = message.type !== "system" && !message.deleted && message.senderId !== state.accountAddress.value;
  await kit?.eventWriter.writeMessageBuffered(toIncoming(message, raw));
  if (isOfOthers) countSoon(state, roomId);
  else if (message.type !== "system")
    reinvitePeer(state, roomId, message.timestamp).catch((error: unknown) =>
      console.warn("[chat-store] sent to nobody:", error),
    );
  // a room has but one notice, and the first text after a start takes longest to decrypt
  if (isNews && isOfOthers && place > (lastTold.get(roomId) ?? 0)) {
    lastTold.set(roomId, place);
    void announceMessage(state, message);
  }
  return true;
}

/** The user looks at the page, or at least has the room open on a visible one. */
function isSeen({ activeRoomId }: ChatState, roomId: string): boolean {
  const { document } = globalThis;
  return document?.visibilityState === "visible" && (roomId === activeRoomId.value || document.hasFocus());
}

/** Under the name of the person, unless a title is given. A message may be read on another device by now. */
async function announce(
  state: ChatState,
  roomId: string,
  personId: string,
  body: string,
  title = "",
  { id: eventId, timestamp = Infinity }: Partial<DisplayMessage> = {},
): Promise<void> {
  if (isNative || state.rooms.mutedRoomIds.value.has(roomId) || (await isAnyTabFocused(state))) return;
  const shownTitle = title || (await awaitDisplayName(state, personId));
  const room = state.service.getRoom(roomId);
  if (room && timestamp <= receiptTimeOf(state, room)) return;
  notifyNewMessage({ roomId, title: shownTitle, body, fallbackTitle: translate("titleBar.appName"), eventId });
}

function announceMessage(state: ChatState, message: DisplayMessage): Promise<void> {
  const room = roomOf(state, message.roomId);
  const title = room?.isGroup && !looksLikeHashName(room.name) ? room.name : "";
  const preview = formatPreview(state, message, { isGroup: false }, translate);
  const { roomId, senderId } = message;
  return announce(state, roomId, senderId, preview || translate("notifications.newMessage"), title, message);
}

export async function announceInvitation(state: ChatState, { roomId }: Room): Promise<void> {
  await yieldToEventLoop(); // the client tells of it before it knows who has invited
  const inviter = inviterOf(state, roomId);
  if (!inviter || isBlocked(state, inviter)) return;
  await announce(state, roomId, inviter, translate("contactList.inviteToChat"));
}
