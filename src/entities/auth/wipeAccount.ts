import { removeDraftsOf } from "#entities/chat/drafts/index";
import { signOut } from "#entities/chat/matrix/index";
import { storageKey } from "#shared/lib/storedValue";
import { withTimeout } from "#shared/lib/timeout";
import { loadPlatform } from "#entities/platform/appInitializer";
import { removeSelfProfile } from "./selfProfile";
import { accountDatabases, leavers, whenTabsLeft } from "./sessions/index";

/** A database that another tab holds open, or a server that does not answer, must not keep a logout from going on. */
const STEP_LIMIT_MS = 5000;

const SHARED_KEYS = [
  "merelin-chat:offline-queue",
  "merelin-chat-join-room",
  "merelin-chat-referral",
  "merelin-chat-push-room",
  "merelin-chat-deleted-rooms",
];
const SHARED_PREFIX = "merelin-cache-ts:";
const ACCOUNT_KEYS = [
  "chat_pinned_rooms:",
  "chat_muted_rooms:",
  "chat_untold_mutes:",
  "chat_known_mutes:",
  "dsname_",
  storageKey("bug-report-mine:"), // their titles are the person's own words
];

function deleteDatabase(name: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.deleteDatabase(name);
    request.onsuccess = () => resolve();
    request.onerror = () => reject(request.error);
  });
}

/** What is kept once for the whole page, such as what a link or notice asked for. */
export function wipeSharedRecords(): void {
  for (const key of Object.keys(localStorage))
    if (SHARED_KEYS.includes(key) || key.startsWith(SHARED_PREFIX)) localStorage.removeItem(key);
}

async function forgetOnPlatform(address: string): Promise<void> {
  const platform = await loadPlatform();
  platform.clearPendingUserInfoAction(address);
  platform.actions?.removeAccount(address);
  await platform.hsdk?.userInfo.forget();
}

/** Removes everything that an account has left on this device under its own name, but for its session. */
export async function wipeAccount(address: string): Promise<void> {
  const databases = Promise.all(accountDatabases(address).map(deleteDatabase));
  const steps: [name: string, work: Promise<unknown>][] = [
    ["databases", databases],
    ["server logout", signOut(address, () => whenTabsLeft(address))],
    ["platform", forgetOnPlatform(address)],
  ];

  for (const prefix of ACCOUNT_KEYS) localStorage.removeItem(prefix + address);
  removeDraftsOf(address);
  removeSelfProfile(address);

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
