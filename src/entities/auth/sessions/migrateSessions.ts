import { vaultIsPersistent } from "#shared/lib/storage/vault";
import { parse, SessionManager, type AccountSession } from "./sessionManager";

const CLEAR_LIST = "kavro-chat:sessions";
const SINGLE_ACCOUNT = "kavro-chat:auth";

/** Earlier versions kept private keys in clear storage: moves them into protected storage. Does nothing the second time. */
export async function migrateSessions(manager: SessionManager): Promise<void> {
  const single = parse<AccountSession>(localStorage.getItem(SINGLE_ACCOUNT));
  const list = parse<AccountSession[]>(localStorage.getItem(CLEAR_LIST));
  const old = Array.isArray(list) ? list : single ? [single] : [];

  let areKept = true;
  for (const { address, privateKey } of old) {
    if (!address || !privateKey) continue;
    await manager.addSession(address, privateKey); // does nothing for those that an interrupted start has moved already
    areKept &&= vaultIsPersistent.value;
  }

  if (!areKept) return; // the old copy is the only lasting one
  localStorage.removeItem(CLEAR_LIST);
  localStorage.removeItem(SINGLE_ACCOUNT);
}
