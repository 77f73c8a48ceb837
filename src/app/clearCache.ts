/**
 * Deletes what the application can fetch or make again: databases, caches, settings. The accounts of this device stay, and
 * so does a running registration: their keys exist nowhere else.
 */
import { storageKey } from "#shared/lib/storedValue";
import { VAULT_DATABASE } from "#shared/lib/vault";

const keptSettings = [
  "activeAccount",
  "registration",
  // earlier versions kept their accounts under these
  "sessions",
  "auth",
].map(storageKey);

export async function clearCache(): Promise<void> {
  const databases = (await indexedDB.databases?.()) ?? [];
  await Promise.all(databases.map(({ name }) => name !== VAULT_DATABASE && deleteDatabase(name!)));
  for (const key of Object.keys(localStorage))
    if (!keptSettings.some((kept) => key.startsWith(kept))) localStorage.removeItem(key);
}

/** Goes on when another tab blocks the deletion: the browser deletes the database once that tab has closed. */
function deleteDatabase(name: string): Promise<void> {
  return new Promise((resolve) => {
    const request = indexedDB.deleteDatabase(name);
    request.onsuccess = request.onerror = request.onblocked = () => resolve();
  });
}
