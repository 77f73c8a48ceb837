/** What the node client uses of the application object that the page installs before the older scripts load. */
export interface PlatformApp {
  options: { listofproxies?: ProxyMeta[]; translateApiProxy?: ProxyMeta };
  user: {
    address?: { value: string | null };
    /** Both are only defined while a user is signed in. */
    getstate?(): number;
    signature?(scope?: string): unknown;
  };
  /** Called after each request: whether the platform can be reached. */
  apiHandlers?: Record<"success" | "error", (what: { rpc?: true; api?: true }) => unknown>;
  /** The older client's notification socket. */
  platform?: { ws?: { reconnect(): void } };
}

export interface ProxyMeta {
  host: string;
  /** Ports of the HTTP interface and of the notification socket. */
  port: number | string;
  wss: number | string;
  /** False for http and ws without TLS. */
  secure?: boolean;
  /** True for the proxy that the older client's desktop shell runs on this device. */
  direct?: boolean;
  user?: boolean;
}
