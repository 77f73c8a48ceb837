/**
 * What page and service worker tell each other. An old worker may serve a new page for a while, and a new worker an old
 * page: these stay as they are across versions.
 */
import type { TorMode } from "#shared/native/torChoice";

/** Names of the two channels. */
export const SERVICE_WORKER = "ServiceWorker";
export const EXTENDED_FETCH = "ExtendedFetch";

/** "ServiceWorker": the worker asks with an address whether it goes through Tor; only in the mode "auto". */
export const ALT_TRANSPORT_ACTIVE = "AltTransportActive";
/** "ServiceWorker": the worker, started anew, asks for the policy. The page also posts it to the worker at each change. */
export const TRANSPORT_POLICY = "TransportPolicy";
/** Posted to a worker that does not control the page yet. */
export const CLAIM = "Claim";
/** Posted to a worker that keeps a newer one waiting. */
export const RETIRE = "Retire";
/** "ServiceWorker": the worker tells of each request that it has answered. */
export const NETWORK_STATS = "network-stats";

/** The service worker's `platform`. */
export const PHONE = "phone";
export const DESKTOP = "desktop";

export interface TransportPolicy {
  mode: TorMode;
  directHosts: string[];
  /** Whether Tor takes requests. */
  isReady: boolean;
  /** Of the phone's local proxy. */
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
  /** Left out of direct requests. */
  torUsed?: boolean;
  bytesLength?: number;
  totalStats: TrafficTotals;
}
