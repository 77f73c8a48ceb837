/** Titles and pictures of rooms, and dialogs about them. */
import { lazyComponent } from "#shared/lib/loading/lazyComponent";

export { default as FoundRow } from "./FoundRow.vue";
export { handleResultKeys } from "./resultKeys";
export { isStranger } from "./isStranger";
export { default as RenameContactDialog } from "./RenameContactDialog.vue";
export { default as RoomAvatar } from "./RoomAvatar.vue";
export { default as RoomTitle } from "./RoomTitle.vue";
export { othersIn, peerOf, roomTitle, stopWaitingForTitles } from "./roomTitle";
export { useTypingText } from "./useTypingText";

/** Mount it with `v-if`. */
export const InviteModal = lazyComponent(() => import("./invite/InviteModal.vue"));
