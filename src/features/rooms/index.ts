/** What a room is called and looks like, wherever it is shown, and how a conversation is found. */
export { default as ContactSearch } from "./search/ContactSearch.vue";
export { default as FoundRow } from "./search/FoundRow.vue";
export { default as InviteModal } from "./invite/InviteModal.vue";
export { default as RenameContactDialog } from "./RenameContactDialog.vue";
export { default as RoomAvatar } from "./RoomAvatar.vue";
export { default as RoomTitle } from "./RoomTitle.vue";
export { peerOf, roomTitle, stopWaitingForTitles } from "./roomTitle";
export { typingText } from "./typingText";
