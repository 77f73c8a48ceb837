/**
 * Deletes what the application can fetch or make again: databases, caches, settings. The accounts of this device stay, and
 * so does a running registration: their keys exist nowhere else.
 */
import { accountDatabases, SessionManager } from "#entities/auth/sessions/index";
import { storageKey } from "#shared/lib/storedValue";
import { VAULT_DATABASE } from "#shared/lib/vault";

const keptSettings = [
  "activeAccount",
  "registration",
  "home_server", // see checkSettings.ts
  "tor_", // nothing may leave directly because the application could not start
  // earlier versions kept their accounts under these
  "sessions",
  "auth",
].map(storageKey);

export async function clearCache(): Promise<void> {
  const names = await databaseNames();
  await Promise.all(names.map((name) => name !== VAULT_DATABASE && deleteDatabase(name)));
  for (const key of Object.keys(localStorage))
    if (!keptSettings.some((kept) => key.startsWith(kept))) localStorage.removeItem(key);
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
