/** What the phone shell asks of the application as a whole: the back button, and where to be after a long rest. */
import { App, type AppState } from "@capacitor/app";
import type { PluginListenerHandle } from "@capacitor/core";
import { onMounted, onUnmounted } from "vue";
import { useRouter } from "vue-router";
import { useAuthStore } from "#entities/auth/index";
import { AppPages } from "#shared/config/pages";
import { handleBackButton } from "#shared/lib/backButton";
import { isAndroid, isIOS, isNative } from "#shared/native/platform";

const LONG_REST_MS = 60_000;

export function usePhoneShell(): void {
  if (!isNative) return;
  const auth = useAuthStore();
  const router = useRouter();
  const listeners: Promise<PluginListenerHandle>[] = [];
  let restingSince: number | null = null;

  function onStateChange({ isActive }: AppState): void {
    const rested = isActive && restingSince !== null && Date.now() - restingSince >= LONG_REST_MS;
    restingSince = isActive ? null : Date.now();
    if (rested && auth.matrixReady && router.currentRoute.value.name !== AppPages.chat)
      void router.replace({ name: AppPages.chat });
  }

  onMounted(() => {
    if (isIOS) document.documentElement.classList.add("is-ios");
    listeners.push(App.addListener("appStateChange", onStateChange));
    if (isAndroid) listeners.push(App.addListener("backButton", () => void (handleBackButton() || App.minimizeApp())));
  });
  onUnmounted(async () => {
    for (const listener of await Promise.all(listeners)) await listener.remove();
  });
}
