/**
 * The Pinia store "chat": the state of the signed-in account's chat, and all operations on it. Each account has its own store.
 * Call `useChatStore` once, in the set-up of a component. The store belongs to the same account even after an `await`.
 * `leaveChat` closes it, and results that arrive later have no effect.
 *
 * This file only lists the members of the store. The operations are plain functions in the other files, which take the state
 * first, such as `markRoomAsRead(state, roomId)`. They call one another directly, never through the store, and tests run them
 * with `createChatState(profiles, service)`. To add something:
 *
 * - a field: put it into the `state.ts` of the folder that changes it.
 * - an operation: write it in the file of its concern, and list it below with `op`, which passes the state.
 * - a value computed from the state: list it below as `computed`.
 * - a watcher or listener: write it in its module as `watchSomething(state)`, and start it below. It ends with the store.
 * - a timer: start it in `state.timers`. It ends with the store.
 */
import { defineStore, getActivePinia } from "pinia";
import { computed, markRaw, onScopeDispose } from "vue";
import { getMatrixClientService, resetMatrixClientService } from "#entities/chat/matrix/index";
import { useUserStore } from "#entities/platform/profiles/index";
import type { DisplayRoom } from "#entities/chat/types";
import { useTranslator } from "#shared/i18n/index";
import { reinvitePeer, newerChatOf } from "./members/peerWhoLeft";
import { blockPerson, isBlocked, unblockPerson } from "./members/blockedPeople";
import * as invitations from "./members/groupInvitations";
import { createGroup } from "./members/newGroup";
import * as account from "./account";
import { watchAppResume } from "./appResume";
import * as cleared from "./conversation/clearedHistory";
import * as composer from "./conversation/composerTask";
import * as aliases from "./people/contactAliases";
import * as names from "./people/displayNames";
import * as joining from "./members/joiningRooms";
import * as leaving from "./members/leavingRooms";
import * as forwarding from "./conversation/forwarding";
import { readMessage } from "./events/eventMessage";
import { listenToClient } from "./events/listenToClient";
import { watchTabFocus } from "./events/focusedTab";
import * as memberProfiles from "./people/memberProfiles";
import * as history from "./conversation/loadHistory";
import * as selection from "./conversation/messageSelection";
import {
  forwardInto,
  getPreOpenUnreadCount,
  openAtMessage,
  setActiveRoom,
  createRoomOpener,
} from "./conversation/openRoom";
import { setRecipientConsent } from "./members/recipientConsent";
import { checkPeerKeys, missingKeysOf } from "./members/peerKeys";
import * as marked from "./rooms/pinnedAndMutedRooms";
import * as readiness from "./readiness";
import { readOlderMessages } from "./conversation/readOlderMessages";
import * as pins from "./conversation/pinnedMessages";
import * as reading from "./reading/moveReadMarker";
import { watchPageUse } from "./reading/sendReceipts";
import { countReceivedAfter, findFirstUnread } from "./reading/unreadMessages";
import * as refresh from "./rooms/refreshRooms";
import * as access from "./members/roomAccess";
import * as members from "./members/roomMembers";
import { removeRoom } from "./members/removeForEveryone";
import { markRoomRulesChanged, roomRights } from "./members/roomRights";
import * as prefetch from "./rooms/roomPrefetch";
import { ensureRoomCrypto, retryMessageDecryption } from "./ensureRoomCrypto";
import { shownRoom } from "./rooms/roomMirror";
import { formatPreview, type Previewed } from "./rooms/roomPreview";
import * as roomSettings from "./rooms/roomSettings";
import { watchSortedRooms } from "./rooms/sortedRooms";
import { createChatState, type ChatState } from "./state";
import { createTimeline } from "./conversation/timeline";
import { watchStoredRooms } from "./rooms/mirrorStoredRooms";
import { getTypingUsers, setTypingUsers } from "./people/typing";
import { addRoom } from "./rooms/writeRooms";
import { addPushedEvent, wasSkippedBySync } from "./reading/recountUnread";
import { countUnread } from "./reading/unreadCount";
import { getReadMarker, wasEverRead } from "./reading/readMarker";

export { notifyNewMessage, setNotificationClickHandler } from "./events/notifyNewMessage";
export type { JoinRoomResult, RoomPeek } from "./members/joiningRooms";
export { IDLE_AFTER_MS, INPUT_EVENTS } from "./reading/sendReceipts";
export { PROFILE_AVATAR } from "./rooms/roomFromSdk";
export type { Forwarding, SharedContent } from "./conversation/forwarding";

export const useChatStore = defineStore("chat", () => {
  const closing = new AbortController();
  const state = createChatState(useUserStore(), getMatrixClientService(), closing.signal);
  onScopeDispose(() => {
    state.timers.end();
    closing.abort();
  });
  const op =
    <Arguments extends unknown[], Result>(operation: (state: ChatState, ...args: Arguments) => Result) =>
    (...args: Arguments) =>
      operation(state, ...args);

  watchSortedRooms(state);
  watchStoredRooms(state);
  readiness.watchEmptyList(state);
  watchAppResume(state);
  marked.watchPinnedAndMutedRooms(state);
  watchTabFocus(state);
  watchPageUse(state);

  const isRoomListAuthoritativeEmpty = computed(() => readiness.isListConfirmedEmpty(state));
  const timeline = createTimeline(state);
  const { sortedRooms } = state.rooms;
  const isRoomListLoading = computed(() => !sortedRooms.value.length && !isRoomListAuthoritativeEmpty.value);

  return {
    // the account
    accountAddress: state.accountAddress,
    /** The account's own connection to the home server. */
    service: markRaw(state.service),
    /** Aborted when the user leaves the account. */
    closeSignal: state.closeSignal,
    chatDbKitRef: state.chatDbKitRef,
    setChatDbKit: op(account.setChatDbKit),
    getDbKit: op(account.getDbKit),
    setHelpers: op(account.setHelpers),
    bindAccountKeys: op(marked.bindAccountKeys),

    // progress of the start
    syncState: state.syncState,
    initialSyncStatus: state.initialSyncStatus,
    roomsInitialized: state.roomsInitialized,
    namesReady: state.people.namesReady,
    awaitsLastMessages: state.rooms.awaitsLastMessages,
    isRoomListAuthoritativeEmpty,
    isRoomListLoading,
    isRoomListLoadingSlow: computed(() => isRoomListLoading.value && state.initialSyncStatus.value === "degraded"),
    whenRoomsShown: op(readiness.whenRoomsShown),

    // the room list
    sortedRooms,
    getRoom: op(shownRoom),
    storedRoomMap: state.rooms.storedRoomMap,
    storedRoomsReady: state.rooms.storedRoomsReady,
    totalUnread: computed(() => countUnread(state)),
    inviteCount: computed(() => sortedRooms.value.filter(({ membership }) => membership === "invite").length),
    pinnedRoomIds: state.rooms.pinnedRoomIds,
    mutedRoomIds: state.rooms.mutedRoomIds,
    addPushedEvent: op(addPushedEvent),
    wasSkippedBySync: op(wasSkippedBySync),
    togglePinRoom: op(marked.togglePinRoom),
    toggleMuteRoom: op(marked.toggleMuteRoom),
    addRoom: op(addRoom),
    refreshRooms: op(refresh.refreshRooms),
    refreshRoomsNow: op(refresh.refreshRoomsNow),
    formatPreview: op(formatPreview),

    // prefetched rooms
    roomFetchStates: state.rooms.roomFetchStates,
    ensureRoomsLoaded: op(prefetch.ensureRoomsLoaded),
    retryRoomFetch: op(prefetch.retryRoomFetch),

    // people
    localAliases: state.people.localAliases,
    typing: state.people.typing,
    getDisplayName: op(names.getDisplayName),
    getCanonicalDisplayName: op(names.getCanonicalDisplayName),
    getLocalAlias: op(names.getLocalAlias),
    hasLocalAlias: op(names.hasLocalAlias),
    setContactAlias: op(aliases.setContactAlias),
    loadLocalAliases: op(aliases.loadLocalAliases),
    hydrateLocalAliasesEarly: op(aliases.hydrateLocalAliasesEarly),
    setTypingUsers: op(setTypingUsers),
    getTypingUsers: op(getTypingUsers),
    loadProfilesForRoomIds: op(memberProfiles.loadProfilesForRoomIds),
    loadMembersForRooms: op(memberProfiles.loadMembersForRooms),
    clearProfileCache: op(memberProfiles.clearProfileCache),

    // joining and leaving rooms
    joinRoomById: op(joining.joinRoomById),
    peekRoom: op(joining.peekRoom),
    inviterOf: op(joining.inviterOf),
    acceptInvite: op(joining.acceptInvite),
    declineInvite: op(leaving.declineInvite),
    leaveGroup: op(leaving.leaveGroup),
    deleteChat: op(leaving.deleteChat),
    removeRoom: op(removeRoom),
    clearDeletedRoom: op(leaving.clearDeletedRoom),
    leavingRooms: state.members.leavingRooms,
    reinvitePeer: op(reinvitePeer),
    newerChatOf: op(newerChatOf),

    isBlocked: op(isBlocked),
    blockPerson: op(blockPerson),
    unblockPerson: op(unblockPerson),

    // creating and removing groups
    createGroup: op(createGroup),
    groupInvitations: state.members.groupInvitations,
    retryRefusedInvitations: op(invitations.retryRefusedInvitations),
    dismissRefusedInvitations: op(invitations.dismissRefusedInvitations),
    expectedMembers: op(invitations.expectedMembers),
    /** Progress of `removeRoom`. */
    groupRemovals: state.members.groupRemovals,

    // members and settings of a room
    roomRights: op(roomRights),
    peerKeysStatus: state.members.peerKeysStatus,
    checkPeerKeys: op(checkPeerKeys),
    missingKeysOf: op(missingKeysOf),
    setRecipientConsent: op(setRecipientConsent),
    ensureRoomCrypto: op(ensureRoomCrypto),
    isRoomPublic: op(access.isRoomPublic),
    isRoomShareableByLink: op(access.isRoomShareableByLink),
    getRoomMemberCount: op(access.getRoomMemberCount),
    inviteMember: op(invitations.inviteMember),
    kickMember: op(members.kickMember),
    banMember: op(members.banMember),
    unbanMember: op(members.unbanMember),
    getBannedMembers: op(members.getBannedMembers),
    setMemberPowerLevel: op(members.setMemberPowerLevel),
    muteMember: op(members.muteMember),
    setRoomAvatar: op(roomSettings.setRoomAvatar),
    setRoomPublic: op(roomSettings.setRoomPublic),
    setRoomTopic: op(roomSettings.setRoomTopic),

    // the open conversation
    activeRoomId: state.activeRoomId,
    activeRoom: computed(() => (state.activeRoomId.value ? shownRoom(state, state.activeRoomId.value) : undefined)),
    setActiveRoom: op(setActiveRoom),
    createRoomOpener: op(createRoomOpener),
    wantedMessage: state.conversation.wantedMessage,
    openAtMessage: op(openAtMessage),
    getPreOpenUnreadCount: op(getPreOpenUnreadCount),
    timeline,
    retryMessageDecryption: op(retryMessageDecryption),

    // older messages
    isUpToDate: op(history.isUpToDate),
    loadRoomMessages: op(history.loadRoomMessages),
    loadAllMessages: op(history.loadAllMessages),
    readOlderMessages: op(readOlderMessages),
    clearHistory: op(cleared.clearHistory),

    // reading
    getReadMarker: op(getReadMarker),
    advanceInboundWatermark: op(reading.advanceInboundWatermark),
    wasEverRead: op(wasEverRead),
    findFirstUnread: op(findFirstUnread),
    countReceivedAfter: op(countReceivedAfter),
    markRoomAsRead: op(reading.markRoomAsRead),

    // pinned messages
    pinnedMessages: state.conversation.pinnedMessages,
    pinnedMessageIndex: state.conversation.pinnedMessageIndex,
    pinMessage: op(pins.pinMessage),
    unpinMessage: op(pins.unpinMessage),
    loadPinnedMessages: op(pins.loadPinnedMessages),
    updatePinned: op(pins.updatePinned),
    cyclePinnedMessage: op(pins.cyclePinnedMessage),

    // selecting, editing, replying and forwarding
    composerTask: computed(() => composer.currentTask(state)),
    replyingTo: computed(() => composer.taskMessage(state, "reply")),
    editingMessage: computed(() => composer.taskMessage(state, "edit")),
    startEdit: op(composer.startEdit),
    startReply: op(composer.startReply),
    restoreReply: op(composer.restoreReply),
    endTask: op(composer.endTask),
    selectionMode: state.conversation.selectionMode,
    selectedMessages: state.conversation.selectedMessages,
    isSelected: op(selection.isSelected),
    enterSelectionMode: op(selection.enterSelectionMode),
    exitSelectionMode: op(selection.exitSelectionMode),
    toggleSelection: op(selection.toggleSelection),
    forwarding: computed(() => state.conversation.forwardingByRoom.value.get(state.activeRoomId.value ?? "")),
    setForwarding: op(forwarding.setForwarding),
    pendingForwarding: state.conversation.pendingForwarding,
    startForwarding: op(forwarding.startForwarding),
    forwardSharedContent: op(forwarding.forwardSharedContent),
    forwardPost: op(forwarding.forwardPost),
    forwardInto: op(forwardInto),

    // events of the Matrix client
    listenToClient: op(listenToClient),
    markRoomRulesChanged: op(markRoomRulesChanged),
    readMessage: op(readMessage),
  };
});

export type ChatStore = ReturnType<typeof useChatStore>;

/** Closes the account's store and its connection to the home server. The next `useChatStore` creates new ones. */
export function leaveChat(): void {
  const store = useChatStore();
  store.$dispose();
  delete getActivePinia()!.state.value[store.$id]; // the next store would get its values
  resetMatrixClientService();
}

/** Describes the last message of a room in one line, in the current language. */
export function useMessagePreview() {
  const chat = useChatStore();
  const { t } = useTranslator();
  return {
    formatPreview: (message: Previewed | undefined, room: Pick<DisplayRoom, "isGroup">) =>
      chat.formatPreview(message, room, t),
  };
}
