import { vaultIsPersistent } from "#shared/lib/storage/vault";
import { parse, SessionManager, type AccountSession } from "./sessionManager";

const UNENCRYPTED_LIST = "kavro-chat:sessions";
const SINGLE_ACCOUNT = "kavro-chat:auth";

/** Moves private keys that earlier versions stored unencrypted into the vault. */
export async function migrateSessions(manager: SessionManager): Promise<void> {
  const single = parse<AccountSession>(localStorage.getItem(SINGLE_ACCOUNT));
  const list = parse<AccountSession[]>(localStorage.getItem(UNENCRYPTED_LIST));
  const old = Array.isArray(list) ? list : single ? [single] : [];

  let areStored = true;
  for (const { address, privateKey } of old) {
    if (!address || !privateKey) continue;
    await manager.addSession(address, privateKey); // ignores those that an interrupted start has moved already
    areStored &&= vaultIsPersistent.value;
  }

  if (!areStored) return; // the vault's copy would be lost with the page
  localStorage.removeItem(UNENCRYPTED_LIST);
  localStorage.removeItem(SINGLE_ACCOUNT);
}
