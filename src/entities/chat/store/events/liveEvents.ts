/** Live events of the rooms: from the Matrix client into the database, and to the user's notice. */
import type { MatrixEvent, Room } from "matrix-js-sdk";
import type { DisplayMessage } from "#entities/chat/types";
import { ENCRYPTED_PLACEHOLDER } from "#entities/chat/types";
import { translate } from "#shared/i18n/index";
import { isNative } from "#shared/native/platform";
import { applyChange, changesAnotherMessage } from "./changedMessages";
import { rawEventOf, type RawEvent } from "../clientRoom";
import { getDisplayName } from "../people/displayNames";
import { editTargetOf, readMessage, toIncoming } from "./eventMessage";
import { notifyNewMessage } from "./notifyNewMessage";
import { isAnyTabInFront } from "./tabInFront";
import { loadUnstored } from "../conversation/loadHistory";
import { loadPinnedMessages, updatePinned } from "../conversation/pinnedMessages";
import { redact, redactedIdOf } from "./redactions";
import { resolveQuotes } from "./replyQuotes";
import { roomOf } from "../rooms/roomMirror";
import { changeRoom } from "../rooms/writeRooms";
import type { ChatState } from "../state";
import { countSoon } from "../rooms/unreadCounts";

/** Never throws. Events of a room may finish in another order than they came: the views go by their times. */
export async function handleTimelineEvent(state: ChatState, event: MatrixEvent, roomId: string): Promise<void> {
  const taken = takeEvent(state, event, roomId);
  const { missedNews, takesMissedNews } = state;
  // what comes right behind it was missed as well, though on a slow way it seems to be younger
  if (roomId === state.activeRoomId.value && (takesMissedNews.value || state.service.wasMissed(event))) {
    takesMissedNews.value = true;
    const news = Promise.all([missedNews.value, state.gapNoted.value, taken])
      .then(() => state.chatDbKitRef.value?.eventWriter.flushWriteBuffer())
      .finally(() => (takesMissedNews.value = missedNews.value !== news));
    missedNews.value = news;
  }
  await taken;
}

async function takeEvent(state: ChatState, event: MatrixEvent, roomId: string): Promise<void> {
  const raw = rawEventOf(event);
  if (!raw.event_id || raw.event_id.startsWith("~")) return; // not at the server yet
  try {
    noteRoomState(state, raw, roomId);
    if (!changesAnotherMessage(raw)) return await receiveMessage(state, raw, roomId);
    await applyChange(state, raw, roomId);
    await updatePinned(state, roomId, editTargetOf(raw));
  } catch (error) {
    console.error("[chat-store] handleTimelineEvent error:", error);
    loadUnstored(state, roomId);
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
  try {
    await redact(state, roomId, redactedId, redaction);
  } catch (error) {
    console.warn("[chat-store] handleRedactionEvent error:", error);
    loadUnstored(state, roomId);
  }
}

function noteRoomState(state: ChatState, { type, content }: RawEvent, roomId: string): void {
  if (type === "m.room.topic") changeRoom(state, roomId, { topic: String(content?.topic ?? "") });
  if (type === "m.room.pinned_events" && roomId === state.activeRoomId.value) void loadPinnedMessages(state, roomId);
}

/** Own messages come back this way too: the database joins them with what is stored by their ids. */
async function receiveMessage(state: ChatState, raw: RawEvent, roomId: string): Promise<void> {
  const kit = state.chatDbKitRef.value;
  const read = await readMessage(state, raw, roomId);
  if (!read) return;
  const [message] = await resolveQuotes(state, [read]);
  const isOfOthers = message.type !== "system" && !message.deleted && message.senderId !== state.accountAddress.value;
  // after a start the client repeats the last minutes
  const isNews = isOfOthers && !isSeen(state, roomId) && !(await kit?.messages.getByEventId(message.id));
  await state.gapNoted.value; // else a page that closes now would take the history before it for whole

  await kit?.eventWriter.writeMessageBuffered(toIncoming(message, raw));
  if (isOfOthers) countSoon(state, roomId);
  if (isNews) await announce(state, message);
}

/** The user looks at the page, or at least has the room open on a visible one. */
function isSeen({ activeRoomId }: ChatState, roomId: string): boolean {
  const { document } = globalThis;
  return document?.visibilityState === "visible" && (roomId === activeRoomId.value || document.hasFocus());
}

async function announce(state: ChatState, { roomId, senderId, content }: DisplayMessage): Promise<void> {
  if (isNative || state.mutedRoomIds.value.has(roomId) || (await isAnyTabInFront(state))) return;
  notifyNewMessage({
    roomId,
    title: roomOf(state, roomId)?.name || getDisplayName(state, senderId),
    body: content && content !== ENCRYPTED_PLACEHOLDER ? content : translate("notifications.newMessage"),
    fallbackTitle: translate("titleBar.appName"),
  });
}
