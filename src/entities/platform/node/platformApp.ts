/** What the node client uses of the application object that the page installs before the older scripts load. */
export interface PlatformApp {
  options: { listofproxies?: ProxyMeta[]; translateApiProxy?: ProxyMeta };
  user: {
    address?: { value: string | null };
    /** Both are there only while somebody is signed in. */
    getstate?(): number;
    signature?(scope?: string): unknown;
  };
  /** Told whether the platform can be reached. */
  apiHandlers?: Record<"success" | "error", (what: { rpc?: true; api?: true }) => unknown>;
  /** The old client's own notification socket. */
  platform?: { ws?: { reconnect(): void } };
}

export interface ProxyMeta {
  host: string;
  /** Ports of the HTTP interface and of the notification socket. */
  port: number | string;
  wss: number | string;
  /** False for a proxy that speaks plain http and ws. */
  secure?: boolean;
  /** True for the proxy that the older client's desktop shell runs beside the page. */
  direct?: boolean;
  user?: boolean;
}
