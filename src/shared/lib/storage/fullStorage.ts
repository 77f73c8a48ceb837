/**
 * Handles a full disk. The running page can't save new data. After a reload it works without its databases until there is
 * space again.
 */
import { createStore, del, set } from "idb-keyval";
import { loadCurrentTexts, translate } from "#shared/i18n/index";
import { onStoreFailure } from "./storageQuota";
import { useStoredValue } from "./storedValue";
import { useToast } from "../page/toast";

const READING_TIME_MS = 15_000;
const PROBE_BYTES = 1_000_000;

onStoreFailure(() => {
  void loadCurrentTexts().then(() => useToast().toast(translate("errors.send.storageFull"), "error", READING_TIME_MS));
});

const fullFlag = () => useStoredValue("storage_full", false);

export const isQuotaError = (error: unknown): boolean =>
  error instanceof Error && (error.name === "QuotaExceededError" || isQuotaError((error as { inner?: unknown }).inner));

/** Called for every failed write: offers a reload when the storage is full. */
export function reportFullStorage(error: unknown): void {
  if (!isQuotaError(error)) return;
  fullFlag().setLSValue(true);
  const reloadPage = { label: translate("tor.reload"), run: () => location.reload() };
  useToast().toast(translate("boot.storageFull"), "error", READING_TIME_MS, reloadPage);
}

/** Writes a probe only if the storage was full the last time. */
export async function isStorageFull(): Promise<boolean> {
  if (!fullFlag().value) return false;
  try {
    const probe = createStore("kavro-chat-room", "probe"); // "room" means free space, not a chat
    await set("room", new Uint8Array(PROBE_BYTES), probe);
    await del("room", probe);
    fullFlag().setLSValue(false);
    return false;
  } catch {
    return true;
  }
}

export const warnNothingIsSaved = (): void =>
  useToast().toast(translate("boot.nothingSaved"), "error", READING_TIME_MS);
