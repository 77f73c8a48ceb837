import { computed, onScopeDispose, ref } from "vue";
import { getDesktopBridge, type DesktopUpdate } from "#shared/native/desktop";

/** The progress of an update of the desktop shell. */
export function useAutoUpdate() {
  const shell = getDesktopBridge();
  const update = ref<DesktopUpdate>({ status: "idle", enabled: false });
  const show = (report: DesktopUpdate) => void (update.value = report);

  const isAvailable = !!shell?.getUpdateStatus;
  if (isAvailable) {
    const stop = shell.onUpdateStatus?.(show);
    if (stop) onScopeDispose(stop);
    shell.getUpdateStatus!().then(show, (error: unknown) => console.warn("[auto-update] hydrate failed:", error));
  }

  const isBusy = computed(() => ["checking", "downloading"].includes(update.value.status));
  const canInstall = computed(() => update.value.enabled && update.value.status === "downloaded");

  async function checkForUpdates(): Promise<void> {
    try {
      if (shell?.checkForUpdates) show(await shell.checkForUpdates());
    } catch (error) {
      console.warn("[auto-update] check failed:", error);
      update.value = {
        ...update.value,
        status: "error",
        error: error instanceof Error ? error.message : String(error),
      };
    }
  }

  const quitAndInstall = () =>
    shell
      ?.quitAndInstallUpdate?.()
      .catch((error: unknown) => console.warn("[auto-update] quitAndInstall failed:", error));

  return { isAvailable, update, isBusy, canInstall, checkForUpdates, quitAndInstall };
}
