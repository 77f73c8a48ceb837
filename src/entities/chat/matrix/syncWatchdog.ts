import type { SyncStateName } from "./types";

export interface WatchdogDeps {
  onFailover(): void;
  isOnline(): boolean;
}

export const SYNC_WATCHDOG_DEFAULTS = { maxConsecutiveErrors: 4, staleTimeoutMs: 45_000, maxConsecutiveFailovers: 4 };

/**
 * Requests a failover to another home server after repeated sync errors, or when no sync has succeeded for
 * some time.
 */
export class SyncWatchdog {
  private consecutiveErrors = 0;
  private consecutiveFailovers = 0;
  private staleTimer?: ReturnType<typeof setTimeout>;
  /** A failover is running. */
  private firing = false;
  private stopped = false;

  constructor(
    private deps: WatchdogDeps,
    private config = SYNC_WATCHDOG_DEFAULTS,
  ) {}

  notifySync(state: SyncStateName): void {
    if (this.stopped || this.firing) return;
    if (state === "PREPARED" || state === "SYNCING") {
      this.consecutiveErrors = 0;
      this.consecutiveFailovers = 0;
      this.clearStaleTimer();
    } else if (state === "ERROR" || state === "RECONNECTING") {
      if (state === "ERROR") this.consecutiveErrors++;
      if (this.consecutiveFailovers >= this.config.maxConsecutiveFailovers) return;
      if (this.deps.isOnline() && this.consecutiveErrors >= this.config.maxConsecutiveErrors) this.trigger();
      else this.armStaleTimer();
    }
  }

  /** Called after a failover or a recovery of the client. Errors are counted from zero again. */
  reset(): void {
    this.firing = false;
    this.consecutiveErrors = 0;
    this.clearStaleTimer();
  }

  /** Called after a failover that was not possible: it is retried after `staleTimeoutMs`. */
  deferFailover(): void {
    this.consecutiveFailovers = Math.max(0, this.consecutiveFailovers - 1);
    this.reset();
    if (!this.stopped) this.armStaleTimer();
  }

  stop(): void {
    this.stopped = true;
    this.clearStaleTimer();
  }

  /** The time counts from the first error, so a running timer is not restarted. */
  private armStaleTimer(): void {
    if (!this.deps.isOnline()) return this.clearStaleTimer();
    this.staleTimer ??= setTimeout(() => {
      this.staleTimer = undefined;
      if (this.deps.isOnline()) this.trigger();
    }, this.config.staleTimeoutMs);
  }

  private clearStaleTimer(): void {
    clearTimeout(this.staleTimer);
    this.staleTimer = undefined;
  }

  private trigger(): void {
    if (this.firing || this.stopped) return;
    this.firing = true;
    this.consecutiveFailovers++;
    this.consecutiveErrors = 0;
    this.clearStaleTimer();
    this.deps.onFailover();
  }
}
