import { SessionManager, type AccountSession } from "./sessionManager";

const CLEAR_LIST = "kavro-chat:sessions";
const SINGLE_ACCOUNT = "kavro-chat:auth";

function read<T>(key: string): T | null {
  try {
    return JSON.parse(localStorage.getItem(key) ?? "null") as T | null;
  } catch {
    return null;
  }
}

/** Earlier versions kept private keys in clear storage: moves them into protected storage. Does nothing the second time. */
export async function migrateSessions(manager: SessionManager): Promise<void> {
  const single = read<AccountSession>(SINGLE_ACCOUNT);
  const list = read<AccountSession[]>(CLEAR_LIST);
  const old = Array.isArray(list) ? list : single ? [single] : [];

  // accounts already in protected storage win
  if (manager.getSessions().length === 0)
    for (const { address, privateKey } of old) if (address && privateKey) await manager.addSession(address, privateKey);

  const first = manager.getSessions()[0];
  if (first && !manager.getActiveAddress()) manager.setActive(first.address);
  localStorage.removeItem(CLEAR_LIST);
  localStorage.removeItem(SINGLE_ACCOUNT);
}
