/**
 * Keeps a client connected. The library retries its sync; after an error we make it do so sooner. When the sync stays
 * stuck, a new client is built on another home server. When none answers, building is tried again and again.
 */
import type { MatrixClient } from "matrix-js-sdk";
import { serverUrl } from "#shared/config/settings";
import { hostFromUrl, MATRIX_HOSTS, orderHostsFrom } from "#entities/chat/identifiers";
import { ClientOperations } from "./clientOperations";
import type { SyncStore } from "./syncStore";
import { SyncWatchdog } from "./syncWatchdog";

type Timer = ReturnType<typeof setTimeout>;

const PROBE_TIMEOUT_MS = 4000;
const isOnline = () => globalThis.navigator?.onLine ?? true;

export abstract class ResilientClient extends ClientOperations {
  ready = false;
  error: false | string = false;
  /** The first sync of the current client is complete: its rooms are known. */
  protected chatsReady = false;
  protected torProxyUrl = "";
  /** Its calls go on. */
  protected formerClient?: MatrixClient;
  protected watchdog?: SyncWatchdog;
  protected failoverActive = false;
  /** No client is wanted any more. */
  protected destroyed = false;
  /** Clients being built; more than one only while a later one takes over from an earlier one. */
  private builds = 0;
  private errorRetryAttempt = 0;
  private errorRetryTimer?: Timer;
  private recoveryAttempt = 0;
  private recoveryTimer?: Timer;

  /** Signs in and installs a running client; null for a deactivated account. */
  abstract getClient(refusedToken?: string | null): Promise<MatrixClient | null>;

  protected get building(): boolean {
    return this.builds > 0;
  }

  protected async whileBuilding<T>(work: () => Promise<T>): Promise<T> {
    this.builds++;
    try {
      return await work();
    } finally {
      this.builds--;
    }
  }

  // Home servers. Under Tor none is probed and the current one stays.

  private get host(): string {
    return hostFromUrl(this.baseUrl);
  }

  async probeHost(host: string): Promise<boolean> {
    if (this.torProxyUrl) return hostFromUrl(host) === this.host;
    try {
      const url = `${serverUrl(host)}/_matrix/client/versions`;
      const answer = await fetch(url, { signal: AbortSignal.timeout(PROBE_TIMEOUT_MS) });
      return answer.ok && "versions" in (await answer.json()); // it may be a page of the network that we are on
    } catch {
      return false;
    }
  }

  async findLiveHost(hosts: readonly string[]): Promise<string | undefined> {
    if (this.torProxyUrl) return this.baseUrl;
    for (const host of hosts) if (await this.probeHost(host)) return host;
    return undefined;
  }

  /** The home server to start with: the default one when none answers. */
  async pingServers(): Promise<string> {
    return (await this.findLiveHost(MATRIX_HOSTS)) ?? MATRIX_HOSTS[0];
  }

  // Sync errors

  protected scheduleErrorRetry(): void {
    if (this.errorRetryTimer) return;
    const delay = Math.min(2000 * 2 ** this.errorRetryAttempt++, 30_000);
    console.warn(`[matrix] Sync error — backoff retry in ${delay}ms (attempt ${this.errorRetryAttempt})`);
    this.errorRetryTimer = setTimeout(() => {
      this.errorRetryTimer = undefined;
      this.client?.retryImmediately();
    }, delay);
  }

  protected clearErrorRetry(): void {
    clearTimeout(this.errorRetryTimer);
    this.errorRetryTimer = undefined;
    this.errorRetryAttempt = 0;
  }

  protected ensureWatchdog(): void {
    this.watchdog ??= new SyncWatchdog({ isOnline, onFailover: () => void this.recreateOnNextMirror() });
  }

  // Building anew

  protected stopClientOnly(): void {
    this.clearErrorRetry();
    if (this.client) {
      const { callEventHandler } = this.client;
      this.client.removeAllListeners();
      this.client.stopClient();
      this.client.callEventHandler = callEventHandler; // a call that still runs ends through it
      (this.client.store as SyncStore).close();
      this.formerClient = this.client;
    }
    this.client = null;
    this.chatsReady = false;
    this.ready = false;
  }

  /** Throws when no client could be built there. */
  private async swapClientToHost(host: string, refusedToken?: string | null): Promise<void> {
    if (this.destroyed) throw new SupersededError();
    this.stopClientOnly();
    this.baseUrl = serverUrl(host);
    try {
      if (!(await this.getClient(refusedToken))) throw new Error(`[matrix] failover to ${host} returned no client`);
    } catch (error) {
      if (!(error instanceof SupersededError)) this.stopClientOnly();
      throw error;
    }
    this.ready = true;
    this.error = false;
    this.clearClientRecovery();
    this.ensureWatchdog();
  }

  private async tryRebuildOnAnyLiveHost(firstHost: string): Promise<boolean> {
    for (const host of orderHostsFrom(firstHost)) {
      if (!(await this.probeHost(host))) continue;
      try {
        await this.swapClientToHost(host);
        console.warn(`[matrix] failover recovery rebuilt client on ${host}`);
        return true;
      } catch (error) {
        if (error instanceof SupersededError) return true;
        console.warn(`[matrix] failover recovery on ${host} failed:`, error);
      }
    }
    return false;
  }

  /** Moves to another home server that answers; without one, the old client goes on trying. */
  async recreateOnNextMirror(): Promise<void> {
    if (this.failoverActive || this.building) return this.watchdog?.deferFailover();
    this.failoverActive = true;
    const previous = this.host;
    const next =
      MATRIX_HOSTS[(MATRIX_HOSTS.findIndex((host) => hostFromUrl(host) === previous) + 1) % MATRIX_HOSTS.length];
    console.warn(`[matrix] sync stuck — failing over ${previous} → ${hostFromUrl(next)}`);
    const moved = await this.whileBuilding(async () => {
      const host = await this.findLiveHost(orderHostsFrom(next));
      if (host) await this.moveTo(host, previous);
      return host !== undefined;
    });
    this.failoverActive = false;
    if (moved) return this.watchdog?.reset();
    console.warn("[matrix] failover deferred — no live host");
    this.watchdog?.deferFailover();
  }

  private async moveTo(host: string, previous: string): Promise<void> {
    try {
      await this.swapClientToHost(host);
    } catch (error) {
      if (error instanceof SupersededError) return;
      console.error("[matrix] mirror failover recreate error:", error);
      if (await this.tryRebuildOnAnyLiveHost(previous)) return;
      this.error = String(error);
      console.error("[matrix] failover recovery failed on all hosts:", error);
      this.scheduleClientRecovery();
    }
  }

  /** The server no longer takes this client's token, and the library has stopped its sync for good. */
  protected async renewSession(refused: MatrixClient): Promise<void> {
    if (refused !== this.client) return;
    if (this.building) return void setTimeout(() => this.renewSession(refused), 1000);
    try {
      await this.whileBuilding(() => this.swapClientToHost(this.baseUrl, refused.getAccessToken()));
      this.watchdog?.reset();
    } catch (error) {
      if (error instanceof SupersededError) return;
      console.error("[matrix] signing in again failed:", error);
      this.scheduleClientRecovery();
    }
  }

  // Without any client

  protected scheduleClientRecovery(): void {
    if (this.client || this.recoveryTimer || this.destroyed) return;
    globalThis.addEventListener?.("online", this.recoverNow);
    globalThis.document?.addEventListener("visibilitychange", this.recoverNow);
    const delay = Math.min(2000 * 2 ** this.recoveryAttempt++, 60_000);
    console.warn(`[matrix] client dead — recovery retry in ${delay}ms (attempt ${this.recoveryAttempt})`);
    this.recoveryTimer = setTimeout(() => {
      this.recoveryTimer = undefined;
      void this.attemptClientRecovery();
    }, delay);
  }

  protected clearClientRecovery(): void {
    clearTimeout(this.recoveryTimer);
    this.recoveryTimer = undefined;
    this.recoveryAttempt = 0;
    globalThis.removeEventListener?.("online", this.recoverNow);
    globalThis.document?.removeEventListener("visibilitychange", this.recoverNow);
  }

  /** The device is online again, or the application in front: no reason to wait longer. */
  private recoverNow = (): void => {
    if (this.client || globalThis.document?.hidden) return;
    clearTimeout(this.recoveryTimer);
    this.recoveryTimer = undefined;
    void this.attemptClientRecovery();
  };

  private async attemptClientRecovery(): Promise<void> {
    if (this.client || this.building) return;
    const host = isOnline() ? await this.whileBuilding(() => this.findLiveHost(MATRIX_HOSTS)) : undefined;
    if (!host) return this.scheduleClientRecovery();
    try {
      await this.whileBuilding(() => this.swapClientToHost(host));
      this.watchdog?.reset();
      console.warn(`[matrix] dead-client recovery rebuilt on ${host}`);
    } catch (error) {
      if (error instanceof SupersededError) return;
      console.error("[matrix] dead-client recovery failed:", error);
      this.scheduleClientRecovery();
    }
  }
}

/** Another client is being built, or none is wanted any more. */
export class SupersededError extends Error {
  override message = "Superseded by a later sign-in";
}
