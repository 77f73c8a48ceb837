/** Which requests go through Tor, and how: the constants and rules that page, service worker and shells share. */
import { settings } from "#shared/config/settings";

export const TOR_HTTP_PROXY_HOST = "127.0.0.1";
export const TOR_HTTP_PROXY_PORT = 8181;
export const TOR_SOCKS_PORT_ANDROID = 9051;
export const TOR_SOCKS_PORT_DESKTOP = 9250;

export const INITIAL_TRAFFIC_COUNTERS = { directBytes: 0, torBytes: 0, totalDirectBytes: 0, totalTorBytes: 0 };

export type TorMode = "neveruse" | "auto" | "always";
export type TorBridgeType = "none" | "snowflake";

/** The desktop shell's way of fetching. */
export interface FetchBridge {
  send(channel: string, ...data: unknown[]): void;
  on(channel: string, listener: (...data: unknown[]) => void): void;
  invoke(channel: string, ...data: unknown[]): Promise<unknown>;
}

export function getFetchBridge(): FetchBridge {
  const { fetchBridge } = globalThis as { fetchBridge?: FetchBridge };
  if (!fetchBridge) throw new Error("[Transport] fetchBridge is not available");
  return fetchBridge;
}

/** Hosts that are always fetched directly, with their subdomains. */
export const isWhitelistedHost = (host: string): boolean =>
  settings.directHosts.some((domain) => host === domain || host.endsWith(`.${domain}`));

export function isWhitelistedUrl(url: string): boolean {
  try {
    return isWhitelistedHost(new URL(url).hostname);
  } catch {
    return false;
  }
}

/** The address under which the local proxy fetches a URL through Tor. */
export const buildTorProxyUrl = (url: string, port = TOR_HTTP_PROXY_PORT): string =>
  `http://${TOR_HTTP_PROXY_HOST}:${port}/${encodeURIComponent(url)}`;

export const shouldRouteThroughTor = async (url: string, decide: (url: string) => Promise<boolean>): Promise<boolean> =>
  !isWhitelistedUrl(url) && decide(url);

export const fromNativeBridgeType = (type: string): TorBridgeType =>
  type.toUpperCase() === "SNOWFLAKE" ? "snowflake" : "none";

export const toNativeBridgeType = (type: TorBridgeType) => (type === "snowflake" ? "SNOWFLAKE" : "NONE");

/** Where these languages are spoken, Tor is often blocked without a bridge. */
export const shouldAutoEnableSnowflake = (locale: string, browserLanguage = navigator.language ?? ""): boolean =>
  /^(ru|fa)$/.test(locale) || /^(ru|fa)/i.test(browserLanguage);

/** The bridge to use after a change of the mode: switching Tor on may bring one along. */
export function resolveBridgeOnEnable(
  previousMode: TorMode,
  mode: TorMode,
  bridge: TorBridgeType,
  locale: string,
  browserLanguage?: string,
): TorBridgeType {
  const switchedOn = previousMode === "neveruse" && mode !== "neveruse";
  return switchedOn && shouldAutoEnableSnowflake(locale, browserLanguage) ? "snowflake" : bridge;
}

export const documentLanguage = (): string => globalThis.document?.documentElement.lang ?? "";
