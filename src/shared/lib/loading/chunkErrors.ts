/**
 * For parts of the application that could not be loaded. Browsers remember the failure, and after an update the server no
 * longer has the old parts: only a new start brings them.
 */
import { translate } from "#shared/i18n/index";
import { useToast } from "../page/toast";
import { vaultIsPersistent } from "../storage/vault";

const READING_TIME_MS = 15_000;
/** Between two starts that the page makes by itself. */
const PAUSE_MS = 60_000;
const STARTED_AT = "kavro-chat:started-anew-at";

/** Without a connection a new start would leave nothing but the browser's own error page. */
export const isServerReachable = (): Promise<boolean> =>
  fetch(document.baseURI, { cache: "no-store" }).then(
    ({ ok }) => ok,
    () => false,
  );

/** Leaves the moment to the person: a call, an upload or a typed text would end with the page. */
export async function offerReload(startAgain = () => location.reload()): Promise<void> {
  const { toast } = useToast();
  if (!(await isServerReachable())) return toast(translate("register.networkErrorHint"), "error", READING_TIME_MS);
  toast(translate("boot.partMissing"), "error", READING_TIME_MS, { label: translate("tor.reload"), run: startAgain });
}

/** Nobody would lose anything: the page was not touched since it was loaded, or nobody looks at it. */
const isUnused = () => document.hidden || navigator.userActivation?.hasBeenActive === false;

/** For code without which nothing arrives and nothing gets out: a page that nobody is using starts anew by itself. */
export async function reloadOrOffer(): Promise<void> {
  const isJustStarted = Date.now() - Number(sessionStorage.getItem(STARTED_AT)) < PAUSE_MS;
  if (isJustStarted || !isUnused() || !vaultIsPersistent.value) return await offerReload();
  if (!(await isServerReachable())) return;
  sessionStorage.setItem(STARTED_AT, `${Date.now()}`);
  location.reload();
}

/** For a form that needs the code to go on. Of a lost connection it tells itself. */
export const offerReloadOnFailure = <T>(loading: Promise<T>): Promise<T> =>
  loading.catch((error: unknown) => {
    if (navigator.onLine) void offerReload();
    throw error;
  });
