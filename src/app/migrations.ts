import { migrateSessions, SessionManager } from "#entities/auth/sessions/index";
import { adoptOldDrafts } from "#entities/chat/drafts/index";
import { vaultIsPersistent } from "#shared/lib/storage/vault";
import { databaseNames, deleteDatabase } from "#app/clearCache";

/** Converts data of earlier versions. Must run before other code reads it. */
export async function migrateAll(): Promise<void> {
  const manager = new SessionManager();
  // without protected storage, the old copy is the only permanent one
  if (vaultIsPersistent.value) await migrateSessions(manager).catch((error) => console.warn("[migration]", error));
  const address = manager.getActiveAddress();
  if (address) migratePerAccountKeys(address);
  void dropFormerDatabases().catch((error) => console.warn("[migration]", error));
}

/** Deletes the unused databases of earlier versions: decrypted texts of all accounts, and the store of an older Matrix library. */
async function dropFormerDatabases(): Promise<void> {
  const names = await databaseNames();
  await Promise.all(
    names
      .filter((name) => /^(messages|events|files|merelin-chat-cache)$|^matrix-js-sdk:v6:/.test(name))
      .map(deleteDatabase),
  );
}

/** Drafts, pinned and muted rooms were once stored for the device. The active account takes them over. */
function migratePerAccountKeys(address: string): void {
  adoptOldDrafts(address);
  for (const name of ["chat_pinned_rooms", "chat_muted_rooms"]) {
    const old = localStorage.getItem(name);
    const key = `${name}:${address}`;
    if (old === null || localStorage.getItem(key) !== null) continue;
    localStorage.setItem(key, old);
    localStorage.removeItem(name);
  }
}
