/**
 * The device may run out of storage while accounts are signed in. The running page can't save what comes then; started
 * again, it does without its databases until there is room.
 */
import { createStore, del, set } from "idb-keyval";
import { loadCurrentTexts, translate } from "#shared/i18n/index";
import { onStoreFailure } from "./storageQuota";
import { useStoredValue } from "./storedValue";
import { useToast } from "../page/toast";

const READING_TIME_MS = 15_000;
const ROOM_NEEDED = 1_000_000;

onStoreFailure(() => {
  void loadCurrentTexts().then(() => useToast().toast(translate("errors.send.storageFull"), "error", READING_TIME_MS));
});

const fullness = () => useStoredValue("storage_full", false);

export const isQuotaError = (error: unknown): boolean =>
  error instanceof Error && (error.name === "QuotaExceededError" || isQuotaError((error as { inner?: unknown }).inner));

/** For every failed write: tells the person when it was for want of room. */
export function reportFullStorage(error: unknown): void {
  if (!isQuotaError(error)) return;
  fullness().setLSValue(true);
  const startAgain = { label: translate("tor.reload"), run: () => location.reload() };
  useToast().toast(translate("boot.storageFull"), "error", READING_TIME_MS, startAgain);
}

/** Asks the database only when there was no room the last time. */
export async function isStorageFull(): Promise<boolean> {
  if (!fullness().value) return false;
  try {
    const probe = createStore("kavro-chat-room", "probe");
    await set("room", new Uint8Array(ROOM_NEEDED), probe);
    await del("room", probe);
    fullness().setLSValue(false);
    return false;
  } catch {
    return true;
  }
}

export const warnNothingIsSaved = (): void =>
  useToast().toast(translate("boot.nothingSaved"), "error", READING_TIME_MS);
