/**
 * Deletes what the application can fetch or make again, and settings. What exists nowhere else stays: the accounts of this
 * device, a running registration, what somebody has typed, and what waits to be sent.
 */
import { accountDatabases, SessionManager } from "#entities/auth/sessions/index";
import { storageKey } from "#shared/lib/storage/storedValue";
import { VAULT_DATABASE } from "#shared/lib/storage/vault";

const keptSettings = [
  "activeAccount",
  "registration",
  "leaving:", // what accounts that have signed out left behind is still to go
  "home_server", // see checkSettings.ts
  "tor_", // nothing may leave directly because the application could not start
  // earlier versions kept their accounts under these
  "sessions",
  "auth",
].map(storageKey);

const keptRecords = [
  ...keptSettings,
  "merelin-chat:draft",
  "merelin-chat:offline-queue", // texts that an earlier version could not send
  "actions_v0", // payments, and whatever else is on its way to the chain
];

/** Those of the chats hold the messages that wait, and such as only this device can still read. */
const isKept = (database: string) => database === VAULT_DATABASE || database.startsWith("merelin-chat-");

export async function clearCache(): Promise<void> {
  const names = await databaseNames();
  await Promise.all(names.map((name) => isKept(name) || deleteDatabase(name)));
  for (const key of Object.keys(localStorage))
    if (!keptRecords.some((kept) => key.startsWith(kept))) localStorage.removeItem(key);
}

export async function databaseNames(): Promise<string[]> {
  if (indexedDB.databases) return (await indexedDB.databases()).map(({ name }) => name!);
  return new SessionManager().getSessions().flatMap(({ address }) => accountDatabases(address));
}

/** Goes on when another tab blocks the deletion: the browser deletes the database once that tab has closed. */
export function deleteDatabase(name: string): Promise<void> {
  return new Promise((resolve) => {
    const request = indexedDB.deleteDatabase(name);
    request.onsuccess = request.onerror = request.onblocked = () => resolve();
  });
}
