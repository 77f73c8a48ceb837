import { signOut } from "#entities/chat/matrix/index";
import { removeFiles } from "#entities/chat/media/index";
import { removeSharedRecords } from "./sharedRecords";
import { readOwnReports, writeOwnReports } from "./ownReports";
import { withTimeout } from "#shared/lib/async/timeout";
import { loadPlatform } from "#entities/platform/appInitializer";
import { forgetPhraseOf } from "./registration/phrase";
import { accountDatabases, leavers, whenTabsLeft } from "./sessions/index";

/** A database that another tab holds open, or a server that does not answer, must not keep a logout from going on. */
const STEP_LIMIT_MS = 5000;

/** Of earlier versions. */
const OLD_RECORDS = ["merelin-chat:offline-queue", "merelin-chat-deleted-rooms", "kavro-video-positions"];
const OLD_PREFIX = "merelin-cache-ts:";

function deleteDatabase(name: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.deleteDatabase(name);
    request.onsuccess = () => resolve();
    request.onerror = () => reject(request.error);
  });
}

/** What this device keeps without telling whose it is, such as what a link or notice asked for. */
export function wipeSharedRecords(): void {
  removeSharedRecords();
  for (const key of Object.keys(localStorage))
    if (OLD_RECORDS.includes(key) || key.startsWith(OLD_PREFIX)) localStorage.removeItem(key);
}

/** All others have the account's address in their keys. Who comes back can still close their bug reports, but not read them. */
function wipeRecordsOf(address: string): void {
  const reports = readOwnReports(address);
  for (const storage of [localStorage, sessionStorage])
    for (const key of Object.keys(storage)) if (key.includes(address) && !leavers.isMark(key)) storage.removeItem(key);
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

/** Removes everything that an account has left on this device under its own name, but for its session. */
export async function wipeAccount(address: string): Promise<void> {
  const databases = Promise.all(accountDatabases(address).map(deleteDatabase));
  const steps: [name: string, work: Promise<unknown>][] = [
    ["databases", databases],
    ["server logout", signOut(address, () => whenTabsLeft(address))],
    ["platform", forgetOnPlatform(address)],
    ["files", removeFiles()],
  ];

  wipeRecordsOf(address);
  void forgetPhraseOf(address);

  await Promise.all(
    steps.map(([name, work]) =>
      withTimeout(work, STEP_LIMIT_MS, name).catch((error: unknown) => console.warn("[auth] logout:", error)),
    ),
  );
  databases.then(
    () => leavers.remove(address),
    () => {}, // the next page tries again
  );
}
