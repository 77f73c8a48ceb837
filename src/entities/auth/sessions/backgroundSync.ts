import { shallowReactive } from "vue";
import type { AccountSession } from "./sessionManager";

type PolledAccount = Required<Pick<AccountSession, "address" | "accessToken" | "homeserverUrl" | "syncToken">>;

interface Poller extends PolledAccount {
  timer?: ReturnType<typeof setTimeout>;
  /** By room: an answer names only rooms with something new. */
  unread: Map<string, number>;
}

interface SyncAnswer {
  next_batch?: string;
  rooms?: { join?: Record<string, { unread_notifications?: { notification_count?: unknown } }> };
}

/** No events at all: just the rooms' unread counts and the next token. */
const FILTER = JSON.stringify({
  room: { timeline: { limit: 0 }, state: { lazy_load_members: true, types: [] }, ephemeral: { types: [] } },
  presence: { types: [] },
  account_data: { types: [] },
});

/** Keeps the unread counts of the accounts that are not active, without a chat engine for each. */
export class BackgroundSync {
  readonly reactiveUnreadCounts = shallowReactive(new Map<string, number>());
  private readonly pollers = new Map<string, Poller>();
  private foreground = true;

  get interval(): number {
    return this.foreground ? 30_000 : 300_000;
  }

  /** Starts polling an account that is no longer the active one. */
  demote({ address, accessToken, homeserverUrl, syncToken }: PolledAccount): void {
    this.stop(address);
    const poller: Poller = { address, accessToken, homeserverUrl, syncToken, unread: new Map() };
    this.pollers.set(address, poller);
    this.schedule(poller);
  }

  promote(address: string): void {
    this.stop(address);
  }

  stop(address: string): void {
    clearTimeout(this.pollers.get(address)?.timer);
    this.pollers.delete(address);
    this.reactiveUnreadCounts.delete(address);
  }

  stopAll(): void {
    for (const address of this.pollers.keys()) this.stop(address);
  }

  getUnreadCount(address: string): number {
    return this.reactiveUnreadCounts.get(address) ?? 0;
  }

  setAppState(foreground: boolean): void {
    this.foreground = foreground;
  }

  private schedule(poller: Poller): void {
    poller.timer = setTimeout(() => void this.poll(poller), this.interval);
  }

  private async poll(poller: Poller): Promise<void> {
    const { address, accessToken, homeserverUrl } = poller;
    const isCurrent = () => this.pollers.get(address) === poller;
    try {
      const query = new URLSearchParams({ timeout: "0", since: poller.syncToken, filter: FILTER });
      const headers = { Authorization: `Bearer ${accessToken}` };
      const response = await fetch(`${homeserverUrl}/_matrix/client/v3/sync?${query}`, { headers });
      if (response.ok) {
        const answer = (await response.json()) as SyncAnswer;
        noteUnread(poller.unread, answer);
        const total = [...poller.unread.values()].reduce((sum, count) => sum + count, 0);
        if (isCurrent()) this.reactiveUnreadCounts.set(address, total);
        poller.syncToken = answer.next_batch || poller.syncToken;
      } else {
        console.warn(`[BackgroundSync] ${address}: HTTP ${response.status}`);
        if ((response.status === 401 || response.status === 403) && isCurrent()) this.stop(address);
      }
    } catch (error) {
      console.warn(`[BackgroundSync] ${address}: fetch error`, error);
    }
    if (isCurrent()) this.schedule(poller);
  }
}

function noteUnread(unread: Map<string, number>, { rooms }: SyncAnswer): void {
  for (const [roomId, room] of Object.entries(rooms?.join ?? {})) {
    const count = room.unread_notifications?.notification_count;
    if (typeof count === "number") unread.set(roomId, count);
  }
}
