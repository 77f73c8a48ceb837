/** What the service worker tells of the requests that it has served. */
import type { Broadcaster } from "#features/transport/worker/broadcaster";
import type { NetworkStatsMessage } from "#features/transport/worker/messages";

const MESSAGE = "network-stats";
const MOST = 600;
const DROPPED = 100;

const page = globalThis as { swBroadcaster?: Broadcaster };

export class NetworkStatistics {
  /** Oldest first. */
  readonly history: NetworkStatsMessage[] = [];
  readonly clbks: Record<string, ((message: NetworkStatsMessage) => void) | null | undefined> = {};

  init = (done?: () => void): void => {
    page.swBroadcaster?.removeAllNamed(MESSAGE);
    page.swBroadcaster?.on<NetworkStatsMessage>(MESSAGE, (message) => {
      if (this.history.length > MOST) this.history.splice(0, DROPPED);
      this.history.push(message);
      for (const listener of Object.values(this.clbks)) listener?.(message);
    });
    done?.();
  };
}
