/** Constants and rules that the page shares with its shells: which requests go through Tor, and with which bridge. */
import { settings } from "#shared/config/settings";
import { isInDomains } from "#shared/lib/text/domains";
import type { TorMode } from "./torChoice";
import type { NativeBridgeType } from "./torPlugins";

/** The host of the Tor proxy in the shells. */
export const TOR_HTTP_PROXY_HOST = "127.0.0.1";

export const INITIAL_TRAFFIC_COUNTERS = { directBytes: 0, torBytes: 0, totalDirectBytes: 0, totalTorBytes: 0 };

export type TorBridgeType = "none" | "snowflake";

/** Whether the host is always requested directly. Includes subdomains. */
export const isWhitelistedHost = (host: string): boolean => isInDomains(host, settings.directHosts);

export function isWhitelistedUrl(url: string): boolean {
  try {
    return isWhitelistedHost(new URL(url).hostname);
  } catch {
    return false;
  }
}

export const shouldRouteThroughTor = async (url: string, decide: (url: string) => Promise<boolean>): Promise<boolean> =>
  !isWhitelistedUrl(url) && decide(url);

export const fromNativeBridgeType = (type: string): TorBridgeType =>
  type.toUpperCase() === "SNOWFLAKE" ? "snowflake" : "none";

export const toNativeBridgeType = (type: TorBridgeType): NativeBridgeType =>
  type === "snowflake" ? "SNOWFLAKE" : "NONE";

/** Where these languages are spoken, Tor is often blocked without a bridge. */
export const shouldAutoEnableSnowflake = (locale: string, browserLanguage = navigator.language ?? ""): boolean =>
  /^(ru|fa)$/.test(locale) || /^(ru|fa)/i.test(browserLanguage);

/** The bridge to use after a change of the mode. Switching Tor on may select one. */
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
