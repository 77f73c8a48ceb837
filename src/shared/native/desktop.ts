/** The interface that the desktop shell gives to the page. Older versions lack some members, so the optional ones must be checked. */
import type { TorMode, TorStatus } from "./torChoice";

/** Settings that the shell stores itself. */
export interface DesktopSettings {
  closeToTray: boolean;
  openAtLogin: boolean;
}

/** An update of the shell. The shell checks its signature and installs it; the page never handles a package. */
export interface DesktopUpdate {
  status: "idle" | "checking" | "available" | "not-available" | "downloading" | "downloaded" | "error";
  version?: string;
  /** The progress of the download, from 0 to 100. */
  percent?: number;
  error?: string;
  /** Whether this build can update itself. */
  enabled: boolean;
}

export interface DesktopTorStatus {
  status: TorStatus;
  /** Tor's message about the progress of its start. */
  info?: string;
}

export interface DesktopBridge {
  isDesktop: boolean;
  /** "darwin" on macOS. */
  platform: string;
  onDeepLink?(listener: (url: string) => void): void;
  setBadgeCount?(count: number): void;
  /** Asks for a folder, and resolves when the file is saved. */
  saveFile?(name: string, bytes: ArrayBuffer): Promise<void>;
  /** Shows the window again when it is in the tray or behind other windows. */
  showWindow?(): void;
  minimize?(): void;
  /** Restores the window when it is maximized. */
  maximize?(): void;
  close?(): void;
  onMaximized?(listener: () => void): void;
  onUnmaximized?(listener: () => void): void;

  /** Starts, changes or stops the shell's own Tor. */
  torConfigure?(choice: { mode: TorMode; useSnowFlake2: boolean }): Promise<unknown>;
  /** The predecessor of `torConfigure`, in older shells. */
  torSetMode?(mode: TorMode): Promise<unknown>;
  /** With `settingsPersisted`, the shell has stored its own settings, and they take precedence over those of the page. */
  torGetStatus?(): Promise<
    (DesktopTorStatus & { mode?: TorMode; useSnowFlake2?: boolean; settingsPersisted?: boolean }) | undefined
  >;
  onTorStatus?(listener: (status: DesktopTorStatus) => void): void;

  getDesktopSettings?(): Promise<DesktopSettings>;
  /** Returns all settings after the change. */
  setDesktopSettings?(change: Partial<DesktopSettings>): Promise<DesktopSettings>;
  getUpdateStatus?(): Promise<DesktopUpdate>;
  /** May return a function that ends the subscription. */
  onUpdateStatus?(listener: (update: DesktopUpdate) => void): (() => void) | void;
  /** Resolves when the check has started. */
  checkForUpdates?(): Promise<DesktopUpdate>;
  quitAndInstallUpdate?(): Promise<void>;
}

declare global {
  var desktopShell: DesktopBridge | undefined;
}

export const getDesktopBridge = (): DesktopBridge | undefined => globalThis.desktopShell;
