/** The phone shell stops the page's work while it is in the background; on the way back everything is asked for at once. */
import { onScopeDispose } from "vue";
import { isNative } from "#shared/native/platform";
import { flushDeferredReceipts } from "./reading/readMarkers";
import { refreshRooms } from "./rooms/refreshRooms";
import type { ChatState } from "./state";
import { syncAllUnreadFromMatrix } from "./rooms/unreadCounts";

export function watchAppResume(state: ChatState): void {
  if (!isNative) return;
  const listening = import("@capacitor/app").then(({ App }) =>
    App.addListener("appStateChange", ({ isActive }) => isActive && resume(state)),
  );
  listening.catch((error: unknown) => console.warn("[chat-store] no news of the application's state:", error));
  onScopeDispose(() => void listening.then((listener) => listener.remove()));
}

function resume(state: ChatState): void {
  state.service.client?.retryImmediately();
  refreshRooms(state);
  flushDeferredReceipts(state);
  void syncAllUnreadFromMatrix(state);
}
