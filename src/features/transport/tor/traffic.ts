/** The amount of data sent through Tor and directly, as reported by the service worker. */
import { ref } from "vue";
import { Timers } from "#shared/lib/async/timers";
import { INITIAL_TRAFFIC_COUNTERS } from "#shared/native/torRules";
import { Broadcaster } from "../worker/broadcaster";
import { NETWORK_STATS, SERVICE_WORKER, type NetworkStatsMessage } from "../worker/messages";

const COUNTS_SHOWN_MS = 2000;
const FLASH_MS = 300;

export function useTraffic() {
  const networkStats = ref({ ...INITIAL_TRAFFIC_COUNTERS });
  const requestFlash = ref<NetworkStatsMessage["status"] | null>(null);
  let channel: Broadcaster | undefined;
  const timers = new Timers();

  function count({ status, torUsed, bytesLength = 0, totalStats }: NetworkStatsMessage): void {
    const stats = networkStats.value;
    stats.totalDirectBytes = totalStats.directBytes;
    stats.totalTorBytes = totalStats.totalTorBytes;
    if (torUsed) stats.torBytes = bytesLength;
    else if (status === "success") stats.directBytes = bytesLength;
    timers.start("counts", COUNTS_SHOWN_MS, () => Object.assign(stats, { directBytes: 0, torBytes: 0 }));
    if (!torUsed) return;
    requestFlash.value = status;
    timers.start("flash", FLASH_MS, () => (requestFlash.value = null));
  }

  function follow(): void {
    channel = new Broadcaster(SERVICE_WORKER);
    channel.on(NETWORK_STATS, count);
  }

  function stop(): void {
    channel?.close();
    timers.clearAll();
  }

  return { networkStats, requestFlash, follow, stop };
}
