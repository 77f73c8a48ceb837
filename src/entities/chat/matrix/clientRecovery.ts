import type { MatrixClient } from "matrix-js-sdk";
import { serverUrl } from "#shared/config/settings";
import { hostFromUrl, MATRIX_HOSTS, orderHostsFrom } from "#entities/chat/identifiers";
import type { MatrixClientService } from "./clientService";
import { SyncWatchdog } from "./syncWatchdog";
import type { SyncStateName } from "./types";

type Timer = ReturnType<typeof setTimeout>;

const isOnline = () => globalThis.navigator?.onLine ?? true;

/**
 * Keeps the service connected, in three steps. After a sync error, the library's next attempt is brought forward. When
 * the sync stays stuck, a client on another home server replaces the current one. When that fails on all servers, it is
 * retried until it succeeds.
 */
export class ClientRecovery {
  failoverActive = false;
  private watchdog?: SyncWatchdog;
  /** The number of clients being built: two while a later build replaces an earlier one. */
  private builds = 0;
  private errorRetryAttempt = 0;
  private errorRetryTimer?: Timer;
  private recoveryAttempt = 0;
  private recoveryTimer?: Timer;

  constructor(private readonly service: MatrixClientService) {}

  private get building(): boolean {
    return this.builds > 0;
  }

  /** No failover or recovery starts while `work` builds a client. */
  async whileBuilding<T>(work: () => Promise<T>): Promise<T> {
    this.builds++;
    try {
      return await work();
    } finally {
      this.builds--;
    }
  }

  ensureWatchdog(): void {
    this.watchdog ??= new SyncWatchdog({ isOnline, onFailover: () => void this.recreateOnNextMirror() });
  }

  stop(): void {
    this.watchdog?.stop();
    this.watchdog = undefined;
    this.clearClientRecovery();
  }

  // The sync fails

  notifySync(state: SyncStateName): void {
    if (state === "PREPARED" || state === "SYNCING") this.clearErrorRetry();
    else if (state === "ERROR" || state === "RECONNECTING") this.scheduleErrorRetry();
    this.watchdog?.notifySync(state);
  }

  private scheduleErrorRetry(): void {
    if (this.errorRetryTimer) return;
    const delay = Math.min(2000 * 2 ** this.errorRetryAttempt++, 30_000);
    console.warn(`[matrix] Sync error — backoff retry in ${delay}ms (attempt ${this.errorRetryAttempt})`);
    this.errorRetryTimer = setTimeout(() => {
      this.errorRetryTimer = undefined;
      this.service.client?.retryImmediately();
    }, delay);
  }

  clearErrorRetry(): void {
    clearTimeout(this.errorRetryTimer);
    this.errorRetryTimer = undefined;
    this.errorRetryAttempt = 0;
  }

  // The client is replaced

  /** Throws when no client could be built there. */
  private async swapClientToHost(host: string, refusedToken?: string | null): Promise<void> {
    const { service } = this;
    if (service.destroyed) throw new SupersededError();
    service.stopClientOnly();
    service.baseUrl = serverUrl(host);
    try {
      if (!(await service.getClient(refusedToken))) throw new Error(`[matrix] failover to ${host} returned no client`);
    } catch (error) {
      if (!(error instanceof SupersededError)) service.stopClientOnly();
      throw error;
    }
    service.ready = true;
    service.error = false;
    this.clearClientRecovery();
    this.ensureWatchdog();
  }

  private async tryRebuildOnAnyLiveHost(firstHost: string): Promise<boolean> {
    for (const host of orderHostsFrom(firstHost)) {
      if (!(await this.service.probeHost(host))) continue;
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

  /** Moves to the next home server that responds. If there is none, the current client keeps retrying. */
  async recreateOnNextMirror(): Promise<void> {
    if (this.failoverActive || this.building) return this.watchdog?.deferFailover();
    this.failoverActive = true;
    const previous = hostFromUrl(this.service.baseUrl);
    const next =
      MATRIX_HOSTS[(MATRIX_HOSTS.findIndex((host) => hostFromUrl(host) === previous) + 1) % MATRIX_HOSTS.length];
    console.warn(`[matrix] sync stuck — failing over ${previous} → ${hostFromUrl(next)}`);
    const moved = await this.whileBuilding(async () => {
      const host = await this.service.findLiveHost(orderHostsFrom(next));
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
      this.service.error = String(error);
      console.error("[matrix] failover recovery failed on all hosts:", error);
      this.scheduleClientRecovery();
    }
  }

  /** Signs in again after the server has rejected the client's token, for which the library has stopped the sync. */
  async renewSession(refused: MatrixClient): Promise<void> {
    if (refused !== this.service.client) return;
    if (this.building) return void setTimeout(() => this.renewSession(refused), 1000);
    try {
      await this.whileBuilding(() => this.swapClientToHost(this.service.baseUrl, refused.getAccessToken()));
      this.watchdog?.reset();
    } catch (error) {
      if (error instanceof SupersededError) return;
      console.error("[matrix] signing in again failed:", error);
      this.scheduleClientRecovery();
    }
  }

  // No client could be built

  private scheduleClientRecovery(): void {
    if (this.service.client || this.recoveryTimer || this.service.destroyed) return;
    globalThis.addEventListener?.("online", this.recoverNow);
    globalThis.document?.addEventListener("visibilitychange", this.recoverNow);
    const delay = Math.min(2000 * 2 ** this.recoveryAttempt++, 60_000);
    console.warn(`[matrix] client dead — recovery retry in ${delay}ms (attempt ${this.recoveryAttempt})`);
    this.recoveryTimer = setTimeout(() => {
      this.recoveryTimer = undefined;
      void this.attemptClientRecovery();
    }, delay);
  }

  private clearClientRecovery(): void {
    clearTimeout(this.recoveryTimer);
    this.recoveryTimer = undefined;
    this.recoveryAttempt = 0;
    globalThis.removeEventListener?.("online", this.recoverNow);
    globalThis.document?.removeEventListener("visibilitychange", this.recoverNow);
  }

  /** Skips the rest of the delay when the device is online again or the page becomes visible. */
  private recoverNow = (): void => {
    if (this.service.client || globalThis.document?.hidden) return;
    clearTimeout(this.recoveryTimer);
    this.recoveryTimer = undefined;
    void this.attemptClientRecovery();
  };

  private async attemptClientRecovery(): Promise<void> {
    if (this.service.client || this.building) return;
    const host = isOnline() ? await this.whileBuilding(() => this.service.findLiveHost(MATRIX_HOSTS)) : undefined;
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

/** A later build has started, or the service was destroyed. */
export class SupersededError extends Error {
  override message = "Superseded by a later sign-in";
}
