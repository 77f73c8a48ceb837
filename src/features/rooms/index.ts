/** What a room is called and looks like, wherever it is shown. */
import { lazyComponent } from "#shared/lib/loading/lazyComponent";

export { default as FoundRow } from "./FoundRow.vue";
export { leadThroughFound } from "./foundKeys";
export { isStranger } from "./isStranger";
export { default as RenameContactDialog } from "./RenameContactDialog.vue";
export { default as RoomAvatar } from "./RoomAvatar.vue";
export { default as RoomTitle } from "./RoomTitle.vue";
export { othersIn, peerOf, roomTitle, stopWaitingForTitles } from "./roomTitle";
export { useTypingText } from "./useTypingText";

/** Mount it with `v-if`. */
export const InviteModal = lazyComponent(() => import("./invite/InviteModal.vue"));
