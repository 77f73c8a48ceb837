/** The Android shell's plugins for its Tor daemon and for file transfers through it. */
import { type PluginListenerHandle, registerPlugin } from "@capacitor/core";
import type { TorMode } from "./torChoice";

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
  /** Resolves when the daemon is ready. */
  startDaemon(choice: DaemonChoice): Promise<{ proxyPort: number }>;
  stopDaemon(): Promise<void>;
  configure(choice: DaemonChoice): Promise<void>;
  /** Whether the address should go through Tor in the daemon's present mode. */
  isUseWithTor(options: { url: string }): Promise<{ redirect: boolean }>;
  getSettings(): Promise<{ mode: TorMode | "never"; bridgeType: NativeBridgeType; isReady: boolean }>;
  getStatus(): Promise<{ state: DaemonState; progress: number }>;
  /** Asks an external service through the daemon whether the request came from the Tor network, and from which IP address. */
  verifyTor(): Promise<{ isTor: boolean; ip?: string }>;
  clearTorCache(): Promise<void>;
  addListener(event: "bootstrapProgress", listener: (e: { progress: number }) => void): Promise<PluginListenerHandle>;
  addListener(event: "stateChanged", listener: (e: { state: DaemonState }) => void): Promise<PluginListenerHandle>;
}

export type DaemonState = "STOPPED" | "STARTING" | "RUNNING" | "FAILED";

export const Tor = registerPlugin<TorPlugin>("Tor");

/** Uploads and downloads files through the daemon, outside the web view. */
export interface TorFilePlugin {
  /** `contentUri` is the server's response: the address of the uploaded content, or JSON with it. */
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
