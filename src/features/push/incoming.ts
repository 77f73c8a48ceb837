/** A push has come: a call rings, a message shows in the room list before the sync brings it. */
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
import { formatBody, tryDecryptAndReplace } from "./noticeText";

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

/** Pushes name no time, and several may come at once: the last one stays the newest. */
let lastShownAt = 0;

async function showInRoomList(chat: ChatStore, roomId: string, payload: PushPayload): Promise<void> {
  const kit = chat.chatDbKitRef;
  if (!kit) return;
  const { event_id: eventId, sender, content_msgtype: msgtype = "m.text" } = payload;
  if (eventId && chat.service.getRoom(roomId)?.findEventById(eventId)) return;
  lastShownAt = Math.max(serverNow(), lastShownAt + 1);
  const time = lastShownAt;
  if (eventId && (await chat.isPassedOver(roomId, eventId))) return;
  await kit.eventWriter.flushWriteBuffer(); // the message itself may wait there
  const preview = formatBody({ msgtype, body: translate("push.newMessage") });
  const senderId = sender && addressFromMatrixId(sender);
  const isNew = await kit.rooms.optimisticUpdateFromPush(roomId, preview, time, senderId, undefined, eventId);
  if (isNew && eventId) chat.countPushedMessage(roomId, eventId);
}

const SAME_CALL_MS = 10_000;
/** When each call rang last. */
const rung = new Map<string, number>();

/** A phone's maker may deliver a push more than once. */
function isRepeated(callId: string): boolean {
  const now = Date.now();
  for (const [id, time] of rung) if (now - time >= SAME_CALL_MS) rung.delete(id);
  if (rung.has(callId)) return true;
  if (callId) rung.set(callId, now);
  return false;
}

/** How long a call waits for the name of who is not known here yet. */
const NAME_MS = 1000;

async function nameOf(chat: ChatStore, sender: string): Promise<string> {
  const loading = useUserStore().loadUserIfMissing(addressFromMatrixId(sender));
  if (!chat.hasLocalAlias(sender)) await Promise.race([loading, sleep(NAME_MS)]);
  return chat.getDisplayName(sender);
}

async function ring(chat: ChatStore, roomId: string, payload: PushPayload): Promise<void> {
  const callId = payload.call_id ?? payload.event_id ?? "";
  if (isRepeated(callId)) return logInterop("push", "duplicate call push suppressed", callId);
  try {
    logInterop("push", "call push → ring", callId, roomId);
    await until(() => chat.storedRoomsReady).toBe(true, { timeout: 5000 }); // with the names
    const callerName = payload.sender ? await nameOf(chat, payload.sender) : translate("push.unknownSender");
    await ringForPush({ callId, callerName, roomId, hasVideo: false });
  } catch (error) {
    rung.delete(callId);
    return console.warn("[push] the call does not ring:", error);
  }
  if (!chat.sortedRooms.some(({ id }) => id === roomId))
    endIfForOther(chat, roomId, callId).catch((error: unknown) => console.warn("[push] it rings on:", error));
}

/** Nobody could answer a call to another account of this phone. A new chat of this one may only not have come yet. */
async function endIfForOther(chat: ChatStore, roomId: string, callId: string): Promise<void> {
  await until(() => chat.syncState).toBeTruthy();
  const { joined_rooms: joined } = await chat.service.client!.getJoinedRooms();
  if (!joined.includes(roomId)) await systemCalls.reportCallEnded({ callId });
}
