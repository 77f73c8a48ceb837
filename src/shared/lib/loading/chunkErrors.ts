/**
 * Handles chunks of the application that failed to load. Browsers remember the failure, and after an update the server no longer
 * has the old chunks: only a reload helps.
 */
import { translate } from "#shared/i18n/index";
import { useToast } from "../page/toast";
import { vaultIsPersistent } from "../storage/vault";

const READING_TIME_MS = 15_000;
/** Between two automatic reloads. */
const RELOAD_INTERVAL_MS = 60_000;
const RELOADED_AT = "kavro-chat:started-anew-at";

/** Without a connection, a reload would show the browser's error page. */
export const isServerReachable = (): Promise<boolean> =>
  fetch(document.baseURI, { cache: "no-store" }).then(
    ({ ok }) => ok,
    () => false,
  );

/** The user chooses when to reload: it would end a call or an upload, and discard typed text. */
export async function offerReload(reload = () => location.reload()): Promise<void> {
  const { toast } = useToast();
  if (!(await isServerReachable())) return toast(translate("register.networkErrorHint"), "error", READING_TIME_MS);
  toast(translate("boot.partMissing"), "error", READING_TIME_MS, { label: translate("tor.reload"), run: reload });
}

/** A reload would disturb nobody: the page is hidden, or the user has not touched it since it was loaded. */
const isUnused = () => document.hidden || navigator.userActivation?.hasBeenActive === false;

/** For code without which no message arrives or leaves: an unused page reloads by itself. */
export async function reloadOrOffer(): Promise<void> {
  const wasJustReloaded = Date.now() - Number(sessionStorage.getItem(RELOADED_AT)) < RELOAD_INTERVAL_MS;
  if (wasJustReloaded || !isUnused() || !vaultIsPersistent.value) return await offerReload();
  if (!(await isServerReachable())) return;
  sessionStorage.setItem(RELOADED_AT, `${Date.now()}`);
  location.reload();
}

/** For a form that needs the code to continue. The form itself reports a lost connection. */
export const offerReloadOnFailure = <T>(loading: Promise<T>): Promise<T> =>
  loading.catch((error: unknown) => {
    if (navigator.onLine) void offerReload();
    throw error;
  });
