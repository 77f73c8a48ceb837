/** Stores the events that the sync brings, one by one, and notifies the user of new messages. */
import type { MatrixEvent, Room } from "matrix-js-sdk";
import { rawEventOf, type RawEvent } from "../clientRoom";
import { reloadUnstored } from "../conversation/loadHistory";
import { loadPinnedMessages, updatePinned } from "../conversation/pinnedMessages";
import { reinvitePeer } from "../members/peerWhoLeft";
import { recountSoon } from "../reading/recountUnread";
import { changeRoom } from "../rooms/writeRooms";
import type { ChatState } from "../state";
import { applyChange, changesAnotherMessage, reactionOf } from "./changedMessages";
import { editTargetOf, readMessage, toIncoming } from "./eventMessage";
import { isRoomInView, notifyOfMessage } from "./notificationRules";
import { closeNotificationOfDeleted } from "./notifyNewMessage";
import { applyRedaction, redactedIdOf } from "./redactions";
import { addKnownQuotes } from "./replyQuotes";
import { isStateEvent } from "./systemMessage";

const RETRY_MS = 3000;
const MAX_ATTEMPTS = 20;

/** Numbers the messages in the order in which they arrive. */
let lastNumber = 0;
/** By room id, the number of the newest message that the user was notified of. */
const notifiedNumbers = new Map<string, number>();

/** Never throws. Events may be stored in another order than they arrive, since some take longer to decrypt. */
export async function handleTimelineEvent(state: ChatState, event: MatrixEvent, roomId: string): Promise<void> {
  const raw = rawEventOf(event);
  if (!raw.event_id || raw.event_id.startsWith("~")) return; // an own event that the server does not have yet
  applyRoomState(state, raw, roomId);
  const history = state.chatDbKitRef.value?.history;
  history?.markReceived(roomId, raw.event_id);
  await storeWithRetries(state, raw, roomId, async () => {
    // messages and reactions are confirmed by the event writer, which stores them a moment later, and redactions by
    // `handleRedactionEvent`
    if (changesAnotherMessage(raw)) {
      await applyChange(state, raw, roomId);
      await updatePinned(state, roomId, editTargetOf(raw));
      if (reactionOf(state, raw, roomId)) return;
    } else if ((await storeMessage(state, raw, roomId)) || raw.type === "m.room.redaction") return;
    history?.markStored(roomId, raw.event_id!);
  });
}

/** The device may be short of storage for a moment, and the sync brings each event only once. */
async function storeWithRetries(
  state: ChatState,
  event: RawEvent,
  roomId: string,
  store: () => Promise<void>,
  attempts = MAX_ATTEMPTS,
): Promise<void> {
  try {
    await store();
  } catch (error) {
    if (state.closeSignal.aborted) return;
    console.warn("[chat-store] event not stored:", event.event_id, error);
    const retry = () => void storeWithRetries(state, event, roomId, store, attempts - 1);
    if (attempts > 1) state.timers.start(`event ${event.event_id}`, RETRY_MS, retry);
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
  await storeWithRetries(state, redaction, roomId, async () => {
    await applyRedaction(state, roomId, redactedId, redaction);
    state.chatDbKitRef.value?.history.markStored(roomId, redaction.event_id!);
  });
}

function applyRoomState(state: ChatState, event: RawEvent, roomId: string): void {
  const { type, content } = event;
  if (!isStateEvent(event)) return;
  if (type === "m.room.topic") changeRoom(state, roomId, { topic: String(content?.topic ?? "") });
  if (type === "m.room.pinned_events" && roomId === state.activeRoomId.value) void loadPinnedMessages(state, roomId);
}

/**
 * Returns false if the event is no message. Own messages arrive here as well: the database recognises them by their ids, and adds
 * what the server knows of them.
 */
async function storeMessage(state: ChatState, raw: RawEvent, roomId: string): Promise<boolean> {
  const kit = state.chatDbKitRef.value;
  const number = ++lastNumber;
  // After a start, the client repeats recent messages. Looked up before decryption: the refresh of the rooms may store it, too.
  const isNew = !isRoomInView(state, roomId) && !(await kit?.messages.getByEventId(raw.event_id!));
  const read = await readMessage(state, raw, roomId);
  if (!read) return false;
  const [message] = await addKnownQuotes(state, [read]);
  const isIncoming = message.type !== "system" && !message.deleted && message.senderId !== state.accountAddress.value;
  await kit?.eventWriter.writeMessageBuffered(toIncoming(message, raw));
  if (isIncoming) recountSoon(state, roomId);
  else if (message.type !== "system")
    reinvitePeer(state, roomId, message.timestamp).catch((error: unknown) =>
      console.warn("[chat-store] peer not invited again:", error),
    );
  // a room has one notification at a time, which an older message that took longer to decrypt must not replace
  if (isNew && isIncoming && number > (notifiedNumbers.get(roomId) ?? 0)) {
    notifiedNumbers.set(roomId, number);
    void notifyOfMessage(state, message);
  }
  return true;
}
