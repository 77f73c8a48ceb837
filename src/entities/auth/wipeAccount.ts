import { signOut } from "#entities/chat/matrix/index";
import { removeFiles } from "#entities/chat/media/index";
import { removeSharedRecords } from "./sharedRecords";
import { readOwnReports, writeOwnReports } from "./ownReports";
import { withTimeout } from "#shared/lib/async/timeout";
import { loadPlatform } from "#entities/platform/appInitializer";
import { removePhraseOf } from "./registration/phrase";
import { accountDatabases, pendingLogouts, waitForChatTabs } from "./sessions/index";

/** Another tab may keep a database open, and the server may not respond: a logout goes on all the same. */
const STEP_TIMEOUT_MS = 5000;

/** Local storage keys of earlier versions. */
const OLD_RECORDS = ["merelin-chat:offline-queue", "merelin-chat-deleted-rooms", "kavro-video-positions"];
const OLD_PREFIX = "merelin-cache-ts:";

function deleteDatabase(name: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.deleteDatabase(name);
    request.onsuccess = () => resolve();
    request.onerror = () => reject(request.error);
  });
}

/** Removes records whose keys don't name their account, such as the target of a link that was opened. */
export function wipeSharedRecords(): void {
  removeSharedRecords();
  for (const key of Object.keys(localStorage))
    if (OLD_RECORDS.includes(key) || key.startsWith(OLD_PREFIX)) localStorage.removeItem(key);
}

/**
 * Removes the records whose keys contain the account's address. The numbers of its problem reports stay, so that the user can
 * close them after signing in again.
 */
function wipeRecordsOf(address: string): void {
  const reports = readOwnReports(address);
  for (const storage of [localStorage, sessionStorage])
    for (const key of Object.keys(storage))
      if (key.includes(address) && !pendingLogouts.hasKey(key)) storage.removeItem(key);
  if (reports.length)
    writeOwnReports(
      address,
      reports.map((report) => ({ ...report, title: "" })),
    );
}

async function forgetOnPlatform(address: string): Promise<void> {
  const platform = await loadPlatform();
  platform.actions.removeAccount(address);
  await platform.people.forget(address);
}

/** Removes all data of an account from this device except its session, and signs it out of the home server. */
export async function wipeAccount(address: string): Promise<void> {
  const databases = Promise.all(accountDatabases(address).map(deleteDatabase));
  const steps: [name: string, work: Promise<unknown>][] = [
    ["databases", databases],
    ["server logout", signOut(address, () => waitForChatTabs(address))],
    ["platform", forgetOnPlatform(address)],
    ["files", removeFiles()],
  ];

  wipeRecordsOf(address);
  void removePhraseOf(address);

  await Promise.all(
    steps.map(([name, work]) =>
      withTimeout(work, STEP_TIMEOUT_MS, name).catch((error: unknown) => console.warn("[auth] logout:", error)),
    ),
  );
  databases.then(
    () => pendingLogouts.remove(address),
    () => {}, // the next page retries
  );
}
