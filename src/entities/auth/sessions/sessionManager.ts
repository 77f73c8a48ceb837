/** Stores the accounts of this device and which one is active. Their private keys are in the vault. */
import { storeIfSpace } from "#shared/lib/storage/storageQuota";
import { onVaultChange, vault } from "#shared/lib/storage/vault";

export interface AccountSession {
  address: string;
  /** 64 lower-case hex digits. */
  privateKey: string;
  addedAt: number;
}

export const MAX_SESSIONS = 5;

const KEY_PREFIX = "account:";
const ACTIVE_KEY = "kavro-chat:activeAccount";

/** Returns null for invalid JSON. */
export function parse<T>(json: string | null): T | null {
  try {
    return json ? (JSON.parse(json) as T) : null;
  } catch {
    return null;
  }
}

export class SessionManager {
  /** In the order in which the accounts were added. */
  getSessions(): AccountSession[] {
    return vault
      .names(KEY_PREFIX)
      .map((name) => parse<AccountSession>(vault.get(name)))
      .filter((session) => session !== null)
      .sort((a, b) => a.addedAt - b.addedAt);
  }

  getSession(address: string): AccountSession | null {
    return this.getSessions().find((session) => session.address === address) ?? null;
  }

  /** A tab keeps its active account after a reload; a new tab starts with the one used last. */
  getActiveAddress(): string | null {
    const sessions = this.getSessions();
    const stored = [sessionStorage, localStorage].map((storage) => parse<string>(storage.getItem(ACTIVE_KEY)));
    const valid = stored.find((address) => sessions.some((session) => session.address === address));
    return valid ?? sessions[0]?.address ?? null;
  }

  async addSession(address: string, privateKey: string): Promise<void> {
    const sessions = this.getSessions();
    if (sessions.some((session) => session.address === address)) return;
    if (sessions.length >= MAX_SESSIONS) throw new Error(`Maximum of ${MAX_SESSIONS} accounts reached`);
    const addedAt = Math.max(Date.now(), (sessions.at(-1)?.addedAt ?? 0) + 1);
    await vault.set(KEY_PREFIX + address, JSON.stringify({ address, privateKey, addedAt }));
  }

  async removeSession(address: string): Promise<void> {
    this.deactivate(address);
    await vault.remove(KEY_PREFIX + address);
  }

  setActive(address: string): void {
    if (!this.getSession(address)) throw new Error(`Unknown session address: ${address}`);
    sessionStorage.setItem(ACTIVE_KEY, JSON.stringify(address));
    storeIfSpace(ACTIVE_KEY, JSON.stringify(address)); // if it fails, a new tab starts with the first account
  }

  /** The first of the remaining accounts becomes the active one. */
  deactivate(address: string): void {
    const next = this.getSessions().find((session) => session.address !== address);
    for (const storage of [sessionStorage, localStorage]) {
      if (parse<string>(storage.getItem(ACTIVE_KEY)) !== address) continue;
      if (next) storage.setItem(ACTIVE_KEY, JSON.stringify(next.address));
      else storage.removeItem(ACTIVE_KEY);
    }
  }

  /** Calls the listener when another tab has added or removed an account. */
  onOtherTabs(listener: () => void): void {
    onVaultChange((name) => name.startsWith(KEY_PREFIX) && listener());
  }
}
