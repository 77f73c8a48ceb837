/** Who comes back to the phone application after a long rest finds the chats, not a page left behind. */
import { onUnmounted } from "vue";
import { useRouter } from "vue-router";
import { useAuthStore } from "#entities/auth/index";
import { useCallStore } from "#features/calls/index";
import { AppPages } from "#shared/config/pages";
import { onAppState } from "#shared/native/appState";
import { isNative } from "#shared/native/platform";

const LONG_REST_MS = 60_000;

export function useReturnToChats(): void {
  if (!isNative) return;
  const auth = useAuthStore();
  const call = useCallStore();
  const router = useRouter();
  let restingSince = Infinity;

  const stop = onAppState((isActive) => {
    if (!isActive) return void (restingSince = Date.now());
    const rested = Date.now() - restingSince >= LONG_REST_MS;
    restingSince = Infinity;
    if (rested && auth.matrixReady && !call.isInCall && router.currentRoute.value.name !== AppPages.chat)
      void router.replace({ name: AppPages.chat });
  });
  onUnmounted(stop);
}
