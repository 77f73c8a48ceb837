import { signOut } from "#entities/chat/matrix/index";
import { withTimeout } from "#shared/lib/timeout";
import { getAppInitializer } from "./platform/appInitializer";
import { removeSelfProfile } from "./selfProfile";
import { accountDatabases } from "./sessions/index";

/** A database that another tab holds open, or a server that does not answer, must not keep a logout from going on. */
const STEP_LIMIT_MS = 5000;

const SHARED_KEYS = [
  "merelin-chat:drafts",
  "merelin-chat:offline-queue",
  "merelin-chat-join-room",
  "merelin-chat-referral",
  "merelin-chat-push-room",
  "merelin-chat-deleted-rooms",
];
const SHARED_PREFIXES = ["merelin-chat:draft:", "merelin-cache-ts:"];
const ACCOUNT_KEYS = ["chat_pinned_rooms:", "chat_muted_rooms:", "dsname_"];

function deleteDatabase(name: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.deleteDatabase(name);
    request.onsuccess = () => resolve();
    request.onerror = () => reject(request.error);
  });
}

/** Removes everything that an account has left on this device, but for its session. */
export async function wipeAccount(address: string): Promise<void> {
  const steps = accountDatabases(address).map((name): [name: string, work: Promise<unknown>] => [
    name,
    deleteDatabase(name),
  ]);
  steps.push(["server logout", signOut(address)]);
  steps.push(["people", Promise.resolve(getAppInitializer().hsdk?.userInfo.forget?.())]);

  for (const key of [...SHARED_KEYS, ...ACCOUNT_KEYS.map((prefix) => prefix + address)]) localStorage.removeItem(key);
  for (const key of Object.keys(localStorage))
    if (SHARED_PREFIXES.some((prefix) => key.startsWith(prefix))) localStorage.removeItem(key);
  removeSelfProfile(address);
  getAppInitializer().clearPendingUserInfoAction(address);
  getAppInitializer().actions?.removeAccount(address);

  await Promise.all(
    steps.map(([name, work]) =>
      withTimeout(work, STEP_LIMIT_MS, name).catch((error: unknown) => console.warn("[auth] logout:", error)),
    ),
  );
}
