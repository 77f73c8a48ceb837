/**
 * Messages between page and service worker. They must not change between versions, since an old worker may serve a new page,
 * and the other way round.
 */
import type { TorMode } from "#shared/native/torChoice";

/** Names of the two channels. */
export const SERVICE_WORKER = "ServiceWorker";
export const EXTENDED_FETCH = "ExtendedFetch";

/** On "ServiceWorker": the worker asks whether to request a URL through Tor. Only in the mode "auto". */
export const ALT_TRANSPORT_ACTIVE = "AltTransportActive";
/** On "ServiceWorker": a restarted worker asks for the policy. The page also posts it to the worker at each change. */
export const TRANSPORT_POLICY = "TransportPolicy";
/** Posted to a worker that doesn't control the page yet. */
export const CLAIM = "Claim";
/** Posted to an old worker that prevents a newer one from taking over. */
export const RETIRE = "Retire";
/** On "ServiceWorker": the worker reports each answered request. */
export const NETWORK_STATS = "network-stats";

/** The service worker's `platform`. */
export const PHONE = "phone";
export const DESKTOP = "desktop";

export interface TransportPolicy {
  mode: TorMode;
  directHosts: string[];
  /** Whether Tor can be used for requests now. */
  isReady: boolean;
  /** Port of the phone's local proxy. */
  port?: number;
}

export interface TrafficTotals {
  totalTorBytes: number;
  torSuccessCount: number;
  directSuccessCount: number;
  torFailCount: number;
  directFailCount: number;
  torBytes: number;
  directBytes: number;
}

export interface NetworkStatsMessage {
  status: "success" | "failed";
  reason?: unknown;
  url: string;
  /** Missing for direct requests. */
  torUsed?: boolean;
  bytesLength?: number;
  totalStats: TrafficTotals;
}
