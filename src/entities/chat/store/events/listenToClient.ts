/** Connects the events of the Matrix client with the functions of the chat that handle them. */
import {
  type MatrixEventHandlers,
  mutedRoomsIn,
  PUSH_RULES_TYPE,
  type SyncStateName,
} from "#entities/chat/matrix/index";
import { handleRoomAccountData } from "../conversation/clearedHistory";
import { handleTimelineReset } from "../conversation/loadHistory";
import { handleKicked } from "../members/removedRooms";
import { expireConsent } from "../members/recipientConsent";
import { checkPeerKeys } from "../members/peerKeys";
import { markRoomRulesChanged } from "../members/roomRights";
import { handleAccountDataEvent } from "../people/contactAliases";
import { showTyping } from "../people/typing";
import { handleReceiptEvent } from "../reading/receivedReceipts";
import { setSyncState } from "../readiness";
import { fetchHiddenLastMessage } from "../rooms/missedMessages";
import { applyServerMutes } from "../rooms/pinnedAndMutedRooms";
import { markRoomChanged, refreshRooms } from "../rooms/refreshRooms";
import type { ChatState } from "../state";
import { handleRedactionEvent, handleTimelineEvent } from "./liveEvents";
import { notifyOfInvitation } from "./notificationRules";

const PEER_KEY_CHECK_DELAY_MS = 500;
const CONSENT_CHECK_DELAY_MS = 200;

/** For events that concern more than the chat. */
interface AppHandlers {
  onSyncState(syncState: SyncStateName): void;
  onIncomingCall: MatrixEventHandlers["onIncomingCall"];
}

export function listenToClient(state: ChatState, app?: AppHandlers): void {
  let wasBroken = false;
  let hasStarted = false;
  /**
   * Whether an event is stored at once. The first sync may bring very many: the refresh that follows stores the last message of
   * each room, and the others are loaded when the room is shown.
   */
  const isStoredAtOnce = (roomId: string) => {
    const isInBackground = globalThis.document?.hasFocus() === false; // then the user is notified of each message
    // a new device has no stored rooms, and must not notify of old messages
    if (!state.roomsInitialized.value) return isInBackground && state.rooms.storedRoomMap.value.has(roomId);
    const isChecked = !!state.chatDbKitRef.value?.history.isCompared(roomId); // nothing would look for a skipped event again
    return hasStarted || !state.service.isStarting() || isInBackground || isChecked;
  };
  const roomsWithNewRules = new Set<string>();
  const checkConsent = () => {
    for (const roomId of roomsWithNewRules)
      expireConsent(state, roomId).catch((error) => console.warn("[chat-store] consent not checked:", error));
    roomsWithNewRules.clear();
  };

  state.service.setHandlers({
    onSync(syncState) {
      hasStarted ||= state.service.isUpToDate(); // stays true when the client is replaced: its first events are new ones
      if (syncState === "PREPARED" || syncState === "SYNCING") {
        // after a break, "PREPARED" requests a refresh of all rooms; "SYNCING" comes last, since the last state is shown
        if (wasBroken && syncState === "SYNCING") refreshRooms(state, "PREPARED");
        refreshRooms(state, syncState);
      } else if (syncState !== "CATCHUP") setSyncState(state, syncState);
      // "CATCHUP" does not end a break, only the next response does
      if (syncState !== "CATCHUP") wasBroken = syncState === "ERROR" || syncState === "RECONNECTING";
      if (wasBroken) console.warn("[chat-store] sync state:", syncState);
      app?.onSyncState(syncState);
    },
    onTimeline(event, roomId) {
      markRoomChanged(state, roomId);
      if (isStoredAtOnce(roomId)) void handleTimelineEvent(state, event, roomId);
    },
    onMembership(_event, { roomId, userId, membership }) {
      markRoomChanged(state, roomId);
      if (membership !== "join") showTyping(state, roomId, userId, false); // the server would end it only later
      state.timers.start(`peer keys ${roomId}`, PEER_KEY_CHECK_DELAY_MS, () => void checkPeerKeys(state, roomId));
      refreshRooms(state);
    },
    onMyMembership(room, membership, previous) {
      const { roomId } = room;
      markRoomChanged(state, roomId);
      if (previous === "join" && ["leave", "ban"].includes(membership) && state.roomsInitialized.value)
        handleKicked(state, roomId, membership === "ban" ? "banned" : "kicked");
      // the sync may skip messages between two changes of the account's membership
      if (previous && membership === "join")
        state.chatDbKitRef.value?.history
          .markIncomplete(roomId)
          .catch((error: unknown) => console.warn("[chat-store] gap not recorded:", error));
      if (membership === "invite" && previous !== "invite" && state.roomsInitialized.value)
        void notifyOfInvitation(state, room);
      refreshRooms(state);
    },
    onReceipt: (event, room) => handleReceiptEvent(state, event, room),
    onRedaction: (event, room) => void handleRedactionEvent(state, event, room),
    onTyping: (_event, { roomId, userId, typing }) => showTyping(state, roomId, userId, typing),
    onRoom({ roomId }) {
      // perhaps the account was in the room before, and the client has forgotten it since
      state.chatDbKitRef.value?.history.compareAgain(roomId);
      markRoomChanged(state, roomId);
    },
    onRoomRules(roomId) {
      markRoomRulesChanged(state, roomId);
      roomsWithNewRules.add(roomId);
      if (!state.timers.isRunning("consent")) state.timers.start("consent", CONSENT_CHECK_DELAY_MS, checkConsent);
    },
    onRoomAccountData: (event, room) => void handleRoomAccountData(state, event, room),
    onAccountData(event) {
      if (event.getType() === PUSH_RULES_TYPE) applyServerMutes(state, mutedRoomsIn(event.getContent()));
      void handleAccountDataEvent(state, event);
    },
    onIncomingCall: (call) => app?.onIncomingCall(call),
    async onTimelineReset(room) {
      await handleTimelineReset(state, room);
      await fetchHiddenLastMessage(state, room);
    },
    onEncryptionKeyArrived: (roomId) => state.chatDbKitRef.value?.retryRoomDecryption(roomId),
  });
}
