/** Hands on all that the account's client reports: the one place where its events meet the chat. */
import {
  type MatrixEventHandlers,
  mutedRoomsIn,
  PUSH_RULES_TYPE,
  type SyncStateName,
} from "#entities/chat/matrix/index";
import { handleRoomAccountData } from "../conversation/clearedHistory";
import { refetchHistory } from "../conversation/findGaps";
import { handleTimelineReset } from "../conversation/loadHistory";
import { handleKicked } from "../members/removedRooms";
import { expireConsent } from "../members/recipientConsent";
import { checkPeerKeys } from "../members/peerKeys";
import { markRoomRulesChanged } from "../members/roomRights";
import { handleAccountDataEvent } from "../people/contactAliases";
import { showTyping } from "../people/typing";
import { handleReceiptEvent } from "../reading/peerReceipts";
import { setSyncState } from "../readiness";
import { fetchHiddenLastMessage } from "../rooms/missedMessages";
import { applyServerMutes } from "../rooms/pinnedAndMutedRooms";
import { markRoomChanged, refreshRooms } from "../rooms/refreshRooms";
import type { ChatState } from "../state";
import { announceInvitation, handleRedactionEvent, handleTimelineEvent } from "./liveEvents";

const PEER_KEY_CHECK_DELAY_MS = 500;
const OPENNESS_CHECK_DELAY_MS = 200;

/** What concerns more than the chat. */
interface Others {
  onSyncState(syncState: SyncStateName): void;
  onIncomingCall: MatrixEventHandlers["onIncomingCall"];
}

export function listenToClient(state: ChatState, others?: Others): void {
  let wasBroken = false;
  let hasStarted = false;
  /**
   * What was said while the page was closed is taken in by the refresh that follows, the last text of each room first. Only a room
   * that was compared with the client before that counts on hearing of everything.
   */
  const isHeard = (roomId: string) => {
    const isBehind = globalThis.document?.hasFocus() === false; // a notice tells of each text
    // on a new device, all that was ever said would be news
    if (!state.roomsInitialized.value) return isBehind && state.rooms.storedRoomMap.value.has(roomId);
    const room = state.service.getRoom(roomId);
    const isCompared = !!room && state.conversation.checkedRooms.has(room);
    return hasStarted || !state.service.isStarting() || isBehind || isCompared;
  };
  const roomsWithNewRules = new Set<string>();
  const checkOpenness = () => {
    for (const roomId of roomsWithNewRules)
      expireConsent(state, roomId).catch((error) => console.warn("[chat-store] openness not checked:", error));
    roomsWithNewRules.clear();
  };

  state.service.setHandlers({
    onSync(syncState) {
      hasStarted ||= state.service.isUpToDate(); // a client that takes over later tells of what has just been said
      if (syncState === "PREPARED" || syncState === "SYNCING") {
        // first: what waits for "SYNCING" would hear of it with the next news only, up to a minute later
        if (wasBroken && syncState === "SYNCING") refreshRooms(state, "PREPARED");
        refreshRooms(state, syncState);
      } else if (syncState !== "CATCHUP") setSyncState(state, syncState);
      // "CATCHUP" leaves it as it is: only the next answer ends the break
      if (syncState !== "CATCHUP") wasBroken = syncState === "ERROR" || syncState === "RECONNECTING";
      if (wasBroken) console.warn("[chat-store] sync state:", syncState);
      others?.onSyncState(syncState);
    },
    onTimeline(event, roomId) {
      markRoomChanged(state, roomId);
      if (isHeard(roomId)) void handleTimelineEvent(state, event, roomId);
    },
    onMembership(_event, { roomId, userId, membership }) {
      markRoomChanged(state, roomId);
      if (membership !== "join") showTyping(state, roomId, userId, false); // the server tells of it only later
      state.timers.start(`peer keys ${roomId}`, PEER_KEY_CHECK_DELAY_MS, () => void checkPeerKeys(state, roomId));
      refreshRooms(state);
    },
    onMyMembership(room, membership, previous) {
      const { roomId } = room;
      markRoomChanged(state, roomId);
      if (previous === "join" && ["leave", "ban"].includes(membership) && state.roomsInitialized.value)
        handleKicked(state, roomId, membership === "ban" ? "banned" : "kicked");
      // of what was said between two changes of the own membership, the client may hear nothing
      if (previous && membership === "join")
        refetchHistory(state, roomId).catch((error) => console.warn("[chat-store] history not doubted:", error));
      if (membership === "invite" && previous !== "invite" && state.roomsInitialized.value)
        void announceInvitation(state, room);
      refreshRooms(state);
    },
    onReceipt: (event, room) => handleReceiptEvent(state, event, room),
    onRedaction: (event, room) => void handleRedactionEvent(state, event, room),
    onTyping: (_event, { roomId, userId, typing }) => showTyping(state, roomId, userId, typing),
    onRoom: ({ roomId }) => markRoomChanged(state, roomId),
    onRoomRules(roomId) {
      markRoomRulesChanged(state, roomId);
      roomsWithNewRules.add(roomId);
      if (!state.timers.isRunning("openness")) state.timers.start("openness", OPENNESS_CHECK_DELAY_MS, checkOpenness);
    },
    onRoomAccountData: (event, room) => void handleRoomAccountData(state, event, room),
    onAccountData(event) {
      if (event.getType() === PUSH_RULES_TYPE) applyServerMutes(state, mutedRoomsIn(event.getContent()));
      void handleAccountDataEvent(state, event);
    },
    onIncomingCall: (call) => others?.onIncomingCall(call),
    async onTimelineReset(room) {
      await handleTimelineReset(state, room);
      await fetchHiddenLastMessage(state, room);
    },
    onEncryptionKeyArrived: (roomId) => state.chatDbKitRef.value?.retryRoomDecryption(roomId),
  });
}
