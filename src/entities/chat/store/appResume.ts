/** While the application was in the background, other devices went on. On the way back it asks what has changed. */
import { onScopeDispose } from "vue";
import { onAppState } from "#shared/native/appState";
import { isNative } from "#shared/native/platform";
import { flushDeferredReceipts } from "./reading/tellServer";
import { syncMutedRoomsFromMatrix } from "./rooms/pinnedAndMutedRooms";
import { refreshRooms } from "./rooms/refreshRooms";
import type { ChatState } from "./state";

export function watchAppResume(state: ChatState): void {
  if (isNative) return onScopeDispose(onAppState((isActive) => isActive && resume(state)));
  if (typeof document === "undefined") return;
  const check = () => {
    if (document.visibilityState === "visible" && state.service.isReady()) void syncMutedRoomsFromMatrix(state);
  };
  document.addEventListener("visibilitychange", check);
  onScopeDispose(() => document.removeEventListener("visibilitychange", check));
}

/** The phone shell has stopped all the page's work meanwhile. */
function resume(state: ChatState): void {
  state.service.noticeNetworkChange();
  refreshRooms(state);
  flushDeferredReceipts(state);
  void syncMutedRoomsFromMatrix(state);
}
