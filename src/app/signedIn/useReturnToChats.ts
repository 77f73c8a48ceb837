/** When the phone application returns to the foreground after a while, it shows the chats instead of another page. */
import { onUnmounted } from "vue";
import { useRouter } from "vue-router";
import { useAuthStore } from "#entities/auth/index";
import { useCallStore } from "#features/calls/index";
import { AppPages } from "#shared/config/pages";
import { onAppState } from "#shared/native/appState";
import { isNative } from "#shared/native/platform";

const MIN_BACKGROUND_MS = 60_000;

export function useReturnToChats(): void {
  if (!isNative) return;
  const auth = useAuthStore();
  const call = useCallStore();
  const router = useRouter();
  let inBackgroundSince = Infinity;

  const stop = onAppState((isActive) => {
    if (!isActive) {
      inBackgroundSince = Date.now();
      return;
    }
    const wasLongAway = Date.now() - inBackgroundSince >= MIN_BACKGROUND_MS;
    inBackgroundSince = Infinity;
    if (wasLongAway && auth.matrixReady && !call.isInCall && router.currentRoute.value.name !== AppPages.chat)
      void router.replace({ name: AppPages.chat });
  });
  onUnmounted(stop);
}
