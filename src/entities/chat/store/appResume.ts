/** When the application returns to the foreground, fetches what other devices have changed in the meantime. */
import { onScopeDispose } from "vue";
import { onAppState } from "#shared/native/appState";
import { isNative } from "#shared/native/platform";
import { flushDeferredReceipts } from "./reading/sendReceipts";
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

/** For the phone shell, which suspends the page in the background. */
function resume(state: ChatState): void {
  state.service.noticeNetworkChange();
  refreshRooms(state);
  flushDeferredReceipts(state);
  void syncMutedRoomsFromMatrix(state);
}
