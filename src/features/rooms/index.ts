/** What a room is called and looks like, wherever it is shown. */
export { default as FoundRow } from "./FoundRow.vue";
export { leadThroughFound } from "./foundKeys";
export { default as InviteModal } from "./invite/InviteModal.vue";
export { default as RenameContactDialog } from "./RenameContactDialog.vue";
export { default as RoomAvatar } from "./RoomAvatar.vue";
export { default as RoomTitle } from "./RoomTitle.vue";
export { othersIn, peerOf, roomTitle, stopWaitingForTitles } from "./roomTitle";
export { typingText } from "./typingText";
