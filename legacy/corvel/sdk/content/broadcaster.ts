/** Collects statistics about the requests that the service worker has handled. */
import type { Broadcaster } from "#features/transport/worker/broadcaster";
import type { NetworkStatsMessage } from "#features/transport/worker/messages";

const MESSAGE = "network-stats";
const MAX_HISTORY = 600;
/** How many of the oldest messages are removed at once. */
const REMOVED_AT_ONCE = 100;

const page = globalThis as { swBroadcaster?: Broadcaster };

export class NetworkStatistics {
  /** Oldest first. */
  readonly history: NetworkStatsMessage[] = [];
  readonly clbks: Record<string, ((message: NetworkStatsMessage) => void) | null | undefined> = {};

  init = (done?: () => void): void => {
    page.swBroadcaster?.removeAllNamed(MESSAGE);
    page.swBroadcaster?.on<NetworkStatsMessage>(MESSAGE, (message) => {
      if (this.history.length > MAX_HISTORY) this.history.splice(0, REMOVED_AT_ONCE);
      this.history.push(message);
      for (const listener of Object.values(this.clbks)) listener?.(message);
    });
    done?.();
  };
}
