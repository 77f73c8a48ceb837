/**
 * From the first script to an application that can be mounted. The boot screen shows while the older client's scripts and
 * the code of the first page are on their way.
 */
import { createPinia } from "pinia";
import { createApp, type App } from "vue";
import { loadLegacyScripts } from "#entities/platform/scriptLoading";
import { useLocaleStore } from "#shared/i18n/index";
import { bootStatus } from "#shared/lib/bootStatus";
import { withTimeout } from "#shared/lib/timeout";
import { openVault } from "#shared/lib/vault";
import { isNative } from "#shared/native/platform";
import { useThemeStore } from "#shared/ui/theme";
import AppLoading from "./AppLoading.vue";
import { createApplication } from "./application";
import { fetchAhead } from "./signedIn/index";

const BOOT_TIMEOUT_MS = 60_000;
const SCRIPTS_TIMEOUT_MS = 30_000;

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

/** Resolves with the application, or with nothing when it cannot start; the boot screen then says why. */
export async function bootstrap(): Promise<App | null> {
  const bootScreen = createApp(AppLoading);
  bootScreen.mount("#appLoading");

  addEventListener("unhandledrejection", ({ reason }) => {
    console.error("[Unhandled Promise]", reason);
    bootStatus.setError(messageOf(reason));
  });
  const timer = setTimeout(
    () => bootStatus.setError(`Boot timed out after 60s at step: ${bootStatus.currentStep}`),
    BOOT_TIMEOUT_MS,
  );

  try {
    const app = await startApplication();
    bootStatus.setReady();
    bootScreen.unmount();
    return app;
  } catch (error) {
    console.error("[BOOT] Start failed:", error);
    bootStatus.setError(messageOf(error));
    return null;
  } finally {
    clearTimeout(timer);
  }
}

async function startApplication(): Promise<App> {
  fetchAhead();
  const pinia = createPinia();
  useThemeStore(pinia).initTheme();
  useLocaleStore(pinia);

  const scripts = withTimeout(loadLegacyScripts(), SCRIPTS_TIMEOUT_MS, "Chat scripts loading");
  const [app] = await Promise.all([
    openVault().then(() => createApplication(pinia)),
    scripts.then(() => bootStatus.setStep("auth")),
    isNative && import("./phoneStatusBar").then(({ showStatusBar }) => showStatusBar(pinia)),
  ]);
  return app;
}
