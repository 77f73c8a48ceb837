/**
 * The accounts of this device and which one is active. Private keys and tokens lie in protected storage, each in a
 * record of its own: tokens change with every sync, keys never do.
 */
import { vault } from "#shared/lib/vault";

export interface AccountSession {
  address: string;
  /** 64 lower-case hex digits. */
  privateKey: string;
  addedAt: number;
  /** Where the last Matrix sync ended. */
  syncToken?: string;
  accessToken?: string;
  homeserverUrl?: string;
}

type Tokens = Pick<AccountSession, "syncToken" | "accessToken" | "homeserverUrl">;

export const MAX_SESSIONS = 5;

const KEY_PREFIX = "account:";
const TOKENS_PREFIX = "tokens:";
const ACTIVE_KEY = "kavro-chat:activeAccount";

function parse<T>(json: string | null): T | null {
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
      .map((session) => ({ ...session, ...parse<Tokens>(vault.get(TOKENS_PREFIX + session.address)) }))
      .sort((a, b) => a.addedAt - b.addedAt);
  }

  getSession(address: string): AccountSession | null {
    return this.getSessions().find((session) => session.address === address) ?? null;
  }

  getActiveAddress(): string | null {
    return parse<string>(localStorage.getItem(ACTIVE_KEY));
  }

  async addSession(address: string, privateKey: string): Promise<void> {
    const sessions = this.getSessions();
    if (sessions.some((session) => session.address === address)) return;
    if (sessions.length >= MAX_SESSIONS) throw new Error(`Maximum of ${MAX_SESSIONS} accounts reached`);
    const addedAt = Math.max(Date.now(), (sessions.at(-1)?.addedAt ?? 0) + 1);
    await vault.set(KEY_PREFIX + address, JSON.stringify({ address, privateKey, addedAt }));
  }

  async removeSession(address: string): Promise<void> {
    await vault.remove(KEY_PREFIX + address);
    await vault.remove(TOKENS_PREFIX + address);
    if (this.getActiveAddress() !== address) return;
    const next = this.getSessions()[0];
    if (next) this.setActive(next.address);
    else localStorage.removeItem(ACTIVE_KEY);
  }

  setActive(address: string): void {
    if (!this.getSession(address)) throw new Error(`Unknown session address: ${address}`);
    localStorage.setItem(ACTIVE_KEY, JSON.stringify(address));
  }

  updateSyncToken(address: string, syncToken: string): Promise<void> {
    return this.updateTokens(address, { syncToken });
  }

  updateConnectionInfo(address: string, accessToken: string, homeserverUrl: string): Promise<void> {
    return this.updateTokens(address, { accessToken, homeserverUrl });
  }

  private async updateTokens(address: string, changed: Tokens): Promise<void> {
    if (!vault.get(KEY_PREFIX + address)) return;
    const name = TOKENS_PREFIX + address;
    await vault.set(name, JSON.stringify({ ...parse<Tokens>(vault.get(name)), ...changed }));
  }
}
