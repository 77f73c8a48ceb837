import { migrateSessions, SessionManager } from "#entities/auth/sessions/index";
import { adoptOldDrafts } from "#entities/chat/drafts/index";
import { vaultIsPersistent } from "#shared/lib/storage/vault";
import { databaseNames, deleteDatabase } from "#app/clearCache";

/** Brings what earlier versions stored on this device up to date. Must run before anything reads it. */
export async function migrateAll(): Promise<void> {
  const manager = new SessionManager();
  // without protected storage the old copy is the only lasting one
  if (vaultIsPersistent.value) await migrateSessions(manager).catch((error) => console.warn("[migration]", error));
  const address = manager.getActiveAddress();
  if (address) migratePerAccountKeys(address);
  void dropFormerDatabases().catch((error) => console.warn("[migration]", error));
}

/** Decrypted texts that all accounts once shared, and what an older Matrix library had received. Nothing reads them now. */
async function dropFormerDatabases(): Promise<void> {
  const names = await databaseNames();
  await Promise.all(
    names
      .filter((name) => /^(messages|events|files|merelin-chat-cache)$|^matrix-js-sdk:v6:/.test(name))
      .map(deleteDatabase),
  );
}

/** Drafts, pinned and muted rooms once belonged to the device; now each account has its own. */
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
