/**
 * Starts the application. The boot screen shows while the code of the first page loads, together with the older client's scripts if
 * that page needs them.
 */
import { createPinia, type Pinia } from "pinia";
import { createApp, type App } from "vue";
import { loadCurrentTexts, useLocaleStore } from "#shared/i18n/index";
import { bootStatus } from "#shared/lib/loading/bootStatus";
import { isDatabaseClosedError } from "#shared/lib/storage/closedDatabase";
import { keepDatabasesInMemory } from "#shared/lib/storage/memoryStorage";
import { isStorageFull, warnNothingIsSaved } from "#shared/lib/storage/fullStorage";
import { openVault, vaultIsPersistent } from "#shared/lib/storage/vault";
import { isNative, isTorCapable } from "#shared/native/platform";
import { useThemeStore } from "#shared/ui/theme";
import AppLoading from "#app/AppLoading.vue";
import { createApplication } from "#app/application";
import { findSettingsError } from "#app/checkSettings";
import { prefetchSignedIn } from "#app/signedIn/index";

const BOOT_TIMEOUT_MS = 60_000;

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

/** Resolves with the application, or with null when it can't start. The boot screen then shows the reason. */
export async function bootstrap(): Promise<App | null> {
  const bootScreen = createApp(AppLoading);
  bootScreen.mount("#appLoading");
  const settingsError = findSettingsError();
  if (settingsError) {
    bootStatus.setError(settingsError, "settings");
    return null;
  }

  addEventListener("unhandledrejection", ({ reason }) => {
    if (isDatabaseClosedError(reason)) return;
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
  prefetchSignedIn();
  const pinia = createPinia();
  useThemeStore(pinia).initTheme();
  useLocaleStore(pinia);

  const texts = loadCurrentTexts();
  async function openFirstPage(): Promise<App> {
    await Promise.all([openStorage(texts), isTorCapable && texts.then(() => secureTraffic(pinia))]);
    return createApplication(pinia);
  }
  const [app] = await Promise.all([
    openFirstPage(),
    texts,
    isNative && import("#app/phoneStatusBar").then(({ styleStatusBar }) => styleStatusBar(pinia)),
  ]);
  return app;
}

async function openStorage(texts: Promise<unknown>): Promise<void> {
  await openVault();
  const isFull = vaultIsPersistent.value && (await isStorageFull());
  if (isFull || !vaultIsPersistent.value) await keepDatabasesInMemory();
  if (isFull) void texts.then(warnNothingIsSaved);
}

/** Starts the transport before any other request, so that all of them respect the user's choice for Tor. */
async function secureTraffic(pinia: Pinia): Promise<void> {
  const { startTransport } = await import("#features/transport/start");
  await startTransport(pinia);
}
