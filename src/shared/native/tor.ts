/** Which requests go through Tor, and how: the constants and rules that the page shares with its shells. */
import { type PluginListenerHandle, registerPlugin } from "@capacitor/core";
import { until } from "@vueuse/core";
import { readonly, ref } from "vue";
import { settings } from "#shared/config/settings";
import { isInDomains } from "#shared/lib/domains";
import { useStoredValue } from "#shared/lib/storedValue";
import { isTorCapable } from "./platform";

export const TOR_HTTP_PROXY_HOST = "127.0.0.1";
export const TOR_HTTP_PROXY_PORT = 8181;
export const TOR_SOCKS_PORT_ANDROID = 9051;
export const TOR_SOCKS_PORT_DESKTOP = 9250;

export const INITIAL_TRAFFIC_COUNTERS = { directBytes: 0, torBytes: 0, totalDirectBytes: 0, totalTorBytes: 0 };

export type TorMode = "neveruse" | "auto" | "always";
export type TorBridgeType = "none" | "snowflake";
/** "install" comes from the desktop shell only, and is a kind of "running": both mean that Tor is not ready yet. */
export type TorStatus = "stopped" | "running" | "install" | "started" | "failed";

const MODE_SETTING = "tor_mode";
const readMode = () => useStoredValue<TorMode>(MODE_SETTING, "neveruse").value;
const mode = ref(readMode());
globalThis.window?.addEventListener("storage", () => void (mode.value = readMode())); // changed in another window

/** The person's choice. It decides alone: "always" holds whatever fails. */
export const torMode = readonly(mode);

export function storeTorMode(choice: TorMode): void {
  useStoredValue<TorMode>(MODE_SETTING).setLSValue(choice);
  mode.value = choice;
}

/**
 * Nothing may leave but through Tor. Whoever sends something that our service worker can't see (sockets, frames, calls) asks
 * here first. It can be watched.
 */
export const torIsRequired = (): boolean => isTorCapable && mode.value === "always";

/** Requests may go through Tor: a service worker then answers them. */
export const torIsOn = (): boolean => isTorCapable && mode.value !== "neveruse";

const isReady = ref(false);

/** Told by the transport: whether requests get through Tor now. */
export const setTorReady = (ready: boolean): void => void (isReady.value = ready);

/** Tor may take two minutes to start, and nothing gets through until then. Resolves at once where it isn't required. */
export const whenTorLetsThrough = (): Promise<unknown> => until(() => !torIsRequired() || isReady.value).toBe(true);

export type NativeBridgeType = "NONE" | "SNOWFLAKE";

interface DaemonChoice {
  mode: TorMode;
  bridgeType: NativeBridgeType;
}

/**
 * The Android shell's Tor daemon. Its local proxy fetches `http://127.0.0.1:PORT/` + the encoded address, follows redirects
 * itself, and serves the application's origin only.
 */
export interface TorPlugin {
  /** Answers when the daemon is ready. */
  startDaemon(choice: DaemonChoice): Promise<{ proxyPort: number }>;
  stopDaemon(): Promise<void>;
  configure(choice: DaemonChoice): Promise<void>;
  /** Whether the address should go through Tor in the daemon's present mode. */
  isUseWithTor(options: { url: string }): Promise<{ redirect: boolean }>;
  getSettings(): Promise<{ mode: TorMode | "never"; bridgeType: NativeBridgeType; isReady: boolean }>;
  getStatus(): Promise<{ state: DaemonState; progress: number }>;
  /** Asks the outside through the daemon: did that come from the Tor network, and from which address? */
  verifyTor(): Promise<{ isTor: boolean; ip?: string }>;
  clearTorCache(): Promise<void>;
  addListener(event: "bootstrapProgress", listener: (e: { progress: number }) => void): Promise<PluginListenerHandle>;
  addListener(event: "stateChanged", listener: (e: { state: DaemonState }) => void): Promise<PluginListenerHandle>;
}

export type DaemonState = "STOPPED" | "STARTING" | "RUNNING" | "FAILED";

export const Tor = registerPlugin<TorPlugin>("Tor");

/** Moves files between the Android phone and a server through the daemon, past the web view. */
export interface TorFilePlugin {
  /** `contentUri` is the server's answer: the new address of the content, or the JSON that holds it. */
  upload(transfer: {
    /** Native address of a file in the application's cache folder. */
    filePath: string;
    uploadUrl: string;
    mimeType: string;
    authorization: string;
    id?: string;
  }): Promise<{ contentUri: string }>;
  download(transfer: {
    url: string;
    authorization?: string;
    id?: string;
  }): Promise<{ filePath: string; mimeType?: string }>;
  addListener(
    event: "progress",
    listener: (e: { id?: string; percent: number }) => void,
  ): Promise<PluginListenerHandle>;
}

export const TorFile = registerPlugin<TorFilePlugin>("TorFile");

/** The desktop shell's way of fetching. */
export interface FetchBridge {
  send(channel: string, ...data: unknown[]): void;
  /** May return a function that ends the subscription. */
  on(channel: string, listener: (...data: unknown[]) => void): (() => void) | void;
  invoke(channel: string, ...data: unknown[]): Promise<unknown>;
}

export function getFetchBridge(): FetchBridge {
  const { fetchBridge } = globalThis as { fetchBridge?: FetchBridge };
  if (!fetchBridge) throw new Error("[Transport] fetchBridge is not available");
  return fetchBridge;
}

/** Hosts that are always fetched directly, with their subdomains. */
export const isWhitelistedHost = (host: string): boolean => isInDomains(host, settings.directHosts);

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

export const toNativeBridgeType = (type: TorBridgeType): NativeBridgeType =>
  type === "snowflake" ? "SNOWFLAKE" : "NONE";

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
