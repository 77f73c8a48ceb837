/**
 * Deletes caches and settings. Data without another copy stays: the accounts of this device, a running registration, drafts and
 * unsent messages.
 */
import { accountDatabases, SessionManager } from "#entities/auth/sessions/index";
import { storageKey } from "#shared/lib/storage/storedValue";
import { VAULT_DATABASE } from "#shared/lib/storage/vault";

const keptSettings = [
  "activeAccount",
  "registration",
  "leaving:", // accounts whose data must still be deleted after their logout
  "home_server", // see checkSettings.ts
  "tor_", // without the choice, requests would no longer go through Tor
  // accounts of earlier versions
  "sessions",
  "auth",
].map(storageKey);

const keptRecords = [
  ...keptSettings,
  "merelin-chat:draft",
  "merelin-chat:offline-queue", // texts that an earlier version could not send
  "actions_v0", // the action queue, with payments that are not confirmed yet
];

/** The chat databases hold unsent messages, and messages that only this device can still decrypt. */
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

/** Doesn't wait for another tab that uses the database: the browser deletes it once that tab is closed. */
export function deleteDatabase(name: string): Promise<void> {
  return new Promise((resolve) => {
    const request = indexedDB.deleteDatabase(name);
    request.onsuccess = request.onerror = request.onblocked = () => resolve();
  });
}
