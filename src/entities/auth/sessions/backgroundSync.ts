import { accessTokenName } from "#entities/chat/identifiers";
import { vault } from "#shared/lib/storage/vault";
import { shallowReactive } from "vue";

interface Account {
  /** The sync token. The first response has all rooms, later ones only those with new events. */
  since?: string;
  unread: Map<string, number>;
  /** The server has rejected this access token. Polling goes on after a new sign-in. */
  refusedToken?: string;
}

interface SyncResponse {
  next_batch?: string;
  rooms?: {
    join?: Record<string, { unread_notifications?: { notification_count?: unknown } }>;
    leave?: Record<string, unknown>;
  };
}

const INTERVAL_MS = 30_000;
/** A hidden page skips all but every tenth request. */
const HIDDEN_FACTOR = 10;

/**
 * Requests as little data as possible. One event and the read marker are needed, since servers leave out rooms for which
 * nothing else is requested.
 */
const FILTER = JSON.stringify({
  event_fields: ["event_id"],
  room: {
    timeline: { limit: 1 },
    state: { lazy_load_members: true, types: [] },
    ephemeral: { types: [] },
    account_data: { types: ["m.fully_read"] },
  },
  presence: { types: [] },
  account_data: { types: [] },
});

/** Polls the unread counts of the inactive accounts, without running a chat for each. */
export class BackgroundSync {
  private readonly unreadCounts = shallowReactive(new Map<string, number>());
  private readonly accounts = new Map<string, Account>();
  private timer: ReturnType<typeof setInterval> | undefined;
  private rounds = 0;

  constructor(private readonly homeserverUrl: () => string) {}

  getUnreadCount(address: string): number {
    return this.unreadCounts.get(address) ?? 0;
  }

  /** Replaces the list of polled accounts. */
  follow(addresses: string[]): void {
    for (const address of this.accounts.keys()) {
      if (addresses.includes(address)) continue;
      this.accounts.delete(address);
      this.unreadCounts.delete(address);
    }
    for (const address of addresses) if (!this.accounts.has(address)) this.accounts.set(address, { unread: new Map() });
    clearInterval(this.timer);
    if (this.accounts.size) this.timer = setInterval(() => this.pollAll(), INTERVAL_MS);
  }

  private pollAll(): void {
    this.rounds++;
    if (document.hidden && this.rounds % HIDDEN_FACTOR !== 0) return;
    for (const [address, account] of this.accounts)
      this.poll(address, account).catch((error: unknown) => console.warn(`[BackgroundSync] ${address}:`, error));
  }

  private async poll(address: string, account: Account): Promise<void> {
    const token = vault.get(accessTokenName(address));
    if (!token || token === account.refusedToken) return;
    const query = new URLSearchParams({ timeout: "0", filter: FILTER, ...(account.since && { since: account.since }) });
    const response = await fetch(`${this.homeserverUrl()}/_matrix/client/v3/sync?${query}`, {
      headers: { Authorization: `Bearer ${token}` },
      signal: AbortSignal.timeout(INTERVAL_MS),
    });
    if (response.status === 401 || response.status === 403) account.refusedToken = token;
    if (!response.ok) throw new Error(`HTTP ${response.status}`);

    const { next_batch, rooms } = (await response.json()) as SyncResponse;
    account.since = next_batch;
    for (const [roomId, { unread_notifications }] of Object.entries(rooms?.join ?? {}))
      account.unread.set(roomId, Number(unread_notifications?.notification_count) || 0);
    for (const roomId of Object.keys(rooms?.leave ?? {})) account.unread.delete(roomId);
    const total = [...account.unread.values()].reduce((sum, count) => sum + count, 0);
    if (this.accounts.get(address) === account) this.unreadCounts.set(address, total);
  }
}
