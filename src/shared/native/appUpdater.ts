/**
 * The Android shell's own updates, where its builds have them. The shell installs only what is signed like itself; the page
 * never downloads or starts a package. While Tor is on, the shell asks and downloads through it.
 */
import { registerPlugin } from "@capacitor/core";
import { isAndroid } from "./platform";

const AppUpdater = registerPlugin<{
  isEnabled(): Promise<{ enabled: boolean }>;
  /** Settles when the shell's own dialogs are done. */
  checkForUpdate(): Promise<unknown>;
}>("AppUpdater");

export const canCheckForUpdate = async (): Promise<boolean> =>
  isAndroid && (await AppUpdater.isEnabled().catch(() => undefined))?.enabled === true;

export const checkForUpdate = () => AppUpdater.checkForUpdate();
