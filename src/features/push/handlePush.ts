/** Handles a push notification: rings for a call, and shows a message in the room list before the sync delivers it. */
import { until } from "@vueuse/core";
import { addressFromMatrixId } from "#entities/chat/messages/index";
import { serverNow } from "#entities/chat/matrix/index";
import { useChatStore, type ChatStore } from "#entities/chat/store/index";
import { useUserStore } from "#entities/platform/profiles/index";
import { ringForPush } from "#features/calls/phone/index";
import { translate } from "#shared/i18n/index";
import { logInterop } from "#entities/auth/interopLog";
import { sleep } from "#shared/lib/async/timeout";
import { cancelRoomNotification, type PushPayload } from "#shared/native/pushData";
import { systemCalls } from "#shared/native/systemCalls";
import { formatBody, tryDecryptAndReplace } from "./notificationText";

export function handlePushFromNative(payload: PushPayload): void {
  const chat = useChatStore();
  const { room_id: roomId, event_id: eventId } = payload;
  if (!roomId) return;
  if (payload.msg_type === "m.call.invite") return void ring(chat, roomId, payload);
  if (document.visibilityState === "visible" && chat.activeRoomId === roomId)
    return void cancelRoomNotification(roomId);
  showInRoomList(chat, roomId, payload).catch((error: unknown) => console.warn("[PushService] not shown:", error));
  if (eventId) void tryDecryptAndReplace(chat, roomId, eventId);
}

/** Push notifications have no time. This keeps several at once in order. */
let lastShownAt = 0;

async function showInRoomList(chat: ChatStore, roomId: string, payload: PushPayload): Promise<void> {
  const kit = chat.chatDbKitRef;
  if (!kit) return;
  const { event_id: eventId, sender, content_msgtype: msgtype = "m.text" } = payload;
  if (eventId && chat.service.getRoom(roomId)?.findEventById(eventId)) return;
  lastShownAt = Math.max(serverNow(), lastShownAt + 1);
  const time = lastShownAt;
  if (eventId && (await chat.wasSkippedBySync(roomId, eventId))) return;
  await kit.eventWriter.flushWriteBuffer(); // the message may be in the buffer already
  const preview = formatBody({ msgtype, body: translate("push.newMessage") });
  const senderId = sender && addressFromMatrixId(sender);
  const isNew = await kit.rooms.optimisticUpdateFromPush(roomId, preview, time, senderId, undefined, eventId);
  if (isNew && eventId) chat.addPushedEvent(roomId, eventId);
}

const REPEAT_WINDOW_MS = 10_000;
/** Call id to the time when it rang last. */
const rungAt = new Map<string, number>();

/** The push service may deliver a notification more than once. */
function isRepeated(callId: string): boolean {
  const now = Date.now();
  for (const [id, time] of rungAt) if (now - time >= REPEAT_WINDOW_MS) rungAt.delete(id);
  if (rungAt.has(callId)) return true;
  if (callId) rungAt.set(callId, now);
  return false;
}

/** The call rings after this time, even if the caller's name is not loaded. */
const NAME_TIMEOUT_MS = 1000;

async function nameOf(chat: ChatStore, sender: string): Promise<string> {
  const loading = useUserStore().loadUserIfMissing(addressFromMatrixId(sender));
  if (!chat.hasLocalAlias(sender)) await Promise.race([loading, sleep(NAME_TIMEOUT_MS)]);
  return chat.getDisplayName(sender);
}

async function ring(chat: ChatStore, roomId: string, payload: PushPayload): Promise<void> {
  const callId = payload.call_id ?? payload.event_id ?? "";
  if (isRepeated(callId)) return logInterop("push", "duplicate call push suppressed", callId);
  try {
    logInterop("push", "call push → ring", callId, roomId);
    await until(() => chat.storedRoomsReady).toBe(true, { timeout: 5000 }); // they contain the names
    const callerName = payload.sender ? await nameOf(chat, payload.sender) : translate("push.unknownSender");
    await ringForPush({ callId, callerName, roomId, hasVideo: false });
  } catch (error) {
    rungAt.delete(callId);
    return console.warn("[push] the call does not ring:", error);
  }
  if (!chat.sortedRooms.some(({ id }) => id === roomId))
    endForOtherAccount(chat, roomId, callId).catch((error: unknown) => console.warn("[push] it rings on:", error));
}

/**
 * The call may be for another account on this phone, which could not answer it. The server knows, since a new room may not
 * be synced yet.
 */
async function endForOtherAccount(chat: ChatStore, roomId: string, callId: string): Promise<void> {
  await until(() => chat.syncState).toBeTruthy();
  const { joined_rooms: joined } = await chat.service.client!.getJoinedRooms();
  if (!joined.includes(roomId)) await systemCalls.reportCallEnded({ callId });
}
