import type { ChatDbKit } from "#entities/chat/kit/index";
import type { MatrixEventHandlers } from "#entities/chat/matrix/index";
import type { ChatStore } from "#entities/chat/store/index";
import { hexDecodeName } from "#shared/lib/hexName";
import { matrixIdLocalPart } from "#shared/lib/chatIdentifiers";
import { runChatHooks } from "./hooks";

const PEER_KEY_CHECK_DELAY_MS = 500;

/** Hands every event of the client on to the store "chat". `signal` ends what is still waiting when the account is left. */
export function clientEventHandlers(
  chat: ChatStore,
  db: ChatDbKit,
  signal: AbortSignal,
  onSyncState: (state: string) => void,
): MatrixEventHandlers {
  const keyChecks = new Map<string, ReturnType<typeof setTimeout>>();
  signal.addEventListener("abort", () => keyChecks.forEach(clearTimeout));
  let previousState: string | null = null;

  function checkPeerKeysSoon(roomId: string): void {
    clearTimeout(keyChecks.get(roomId));
    const check = () => {
      keyChecks.delete(roomId);
      chat.checkPeerKeys(roomId);
    };
    keyChecks.set(roomId, setTimeout(check, PEER_KEY_CHECK_DELAY_MS));
  }

  return {
    onSync(state) {
      const wasBroken = previousState === "ERROR" || previousState === "RECONNECTING";
      if (state !== "CATCHUP") previousState = state; // the next answer ends the break
      if (state === "PREPARED" || state === "SYNCING") {
        chat.refreshRooms(state);
        if (wasBroken && state === "SYNCING") {
          console.info("[auth] Sync recovered from disconnect — forcing full refresh");
          chat.refreshRooms("PREPARED");
        }
      } else if (state === "ERROR" || state === "RECONNECTING" || state === "STOPPED") {
        if (state !== "STOPPED") console.warn("[auth] Sync state:", state);
        chat.setSyncState(state);
      }
      onSyncState(state);
    },
    onTimeline(event, roomId) {
      if (!roomId) return;
      chat.markRoomChanged(roomId);
      if (chat.roomsInitialized) void chat.handleTimelineEvent(event, roomId);
    },
    onMembership(_event, member) {
      if (member.roomId) {
        chat.markRoomChanged(member.roomId);
        checkPeerKeysSoon(member.roomId);
      }
      chat.refreshRooms();
    },
    onMyMembership(room, membership, previous) {
      chat.markRoomChanged(room.roomId);
      const ended = membership === "leave" || membership === "ban";
      if (previous === "join" && ended && chat.roomsInitialized)
        void chat.handleKicked(room.roomId, membership === "ban" ? "banned" : "kicked");
      chat.refreshRooms();
    },
    onReceipt: (event, room) => chat.handleReceiptEvent(event, room),
    onRedaction: (event, room) => chat.handleRedactionEvent(event, room),
    onTyping(_event, member) {
      const user = hexDecodeName(matrixIdLocalPart(member.userId));
      const others = chat.getTypingUsers(member.roomId).filter((typing) => typing !== user);
      chat.setTypingUsers(member.roomId, member.typing ? [...others, user] : others);
    },
    onRoom: (room) => chat.markRoomChanged(room.roomId),
    onRoomRules: chat.noticeRoomRules,
    onRoomAccountData: (event, room) => chat.handleRoomAccountData(event, room),
    onAccountData: (event) => void chat.handleAccountDataEvent(event),
    onIncomingCall: (call) => void runChatHooks("incomingCall", call),
    onTimelineReset: (room) => chat.handleTimelineReset(room),
    onEncryptionKeyArrived: (roomId) => db.retryRoomDecryption(roomId),
  };
}
