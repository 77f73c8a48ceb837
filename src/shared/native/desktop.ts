/** What the desktop shell lends the page. Each shell has what its version knows: whoever uses a member does without it, too. */
import type { TorMode, TorStatus } from "./torChoice";

/** Choices that the shell keeps itself. */
export interface DesktopSettings {
  closeToTray: boolean;
  openAtLogin: boolean;
}

/** The shell installs only what is signed like itself; the page never downloads or starts a package. */
export interface DesktopUpdate {
  status: "idle" | "checking" | "available" | "not-available" | "downloading" | "downloaded" | "error";
  version?: string;
  /** Of the download, from 0 to 100. */
  percent?: number;
  error?: string;
  /** Whether this build updates itself. */
  enabled: boolean;
}

export interface DesktopTorStatus {
  status: TorStatus;
  /** How far the start has come, in Tor's own words. */
  info?: string;
}

export interface DesktopBridge {
  isDesktop: boolean;
  /** "darwin" on macOS. */
  platform: string;
  onDeepLink?(listener: (url: string) => void): void;
  setBadgeCount?(count: number): void;
  /** Asks where to save; settles when that is done. */
  saveFile?(name: string, bytes: ArrayBuffer): Promise<void>;
  /** Brings the window back from the tray or behind others. */
  showWindow?(): void;
  minimize?(): void;
  /** Restores the window when it is maximized. */
  maximize?(): void;
  close?(): void;
  onMaximized?(listener: () => void): void;
  onUnmaximized?(listener: () => void): void;

  /** Starts, changes or stops the shell's own Tor. */
  torConfigure?(choice: { mode: TorMode; useSnowFlake2: boolean }): Promise<unknown>;
  /** What older shells have in its place. */
  torSetMode?(mode: TorMode): Promise<unknown>;
  /** With `settingsPersisted`, the shell has kept a choice of its own, and that one counts. */
  torGetStatus?(): Promise<
    (DesktopTorStatus & { mode?: TorMode; useSnowFlake2?: boolean; settingsPersisted?: boolean }) | undefined
  >;
  onTorStatus?(listener: (status: DesktopTorStatus) => void): void;

  getDesktopSettings?(): Promise<DesktopSettings>;
  /** Takes what changes and answers with all as it is then. */
  setDesktopSettings?(change: Partial<DesktopSettings>): Promise<DesktopSettings>;
  getUpdateStatus?(): Promise<DesktopUpdate>;
  /** May return a function that ends the subscription. */
  onUpdateStatus?(listener: (update: DesktopUpdate) => void): (() => void) | void;
  /** Answers once the check has begun. */
  checkForUpdates?(): Promise<DesktopUpdate>;
  quitAndInstallUpdate?(): Promise<void>;
}

declare global {
  var desktopShell: DesktopBridge | undefined;
}

export const getDesktopBridge = (): DesktopBridge | undefined => globalThis.desktopShell;
