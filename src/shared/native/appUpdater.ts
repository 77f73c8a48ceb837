/**
 * Updates of the Android shell, in builds that support them. The shell checks the signature and installs the package; the page only
 * starts the check. With Tor on, the shell uses it for the check and the download.
 */
import { registerPlugin } from "@capacitor/core";
import { isAndroid } from "./platform";

const AppUpdater = registerPlugin<{
  isEnabled(): Promise<{ enabled: boolean }>;
  /** Resolves when the shell's dialogs are closed. */
  checkForUpdate(): Promise<unknown>;
}>("AppUpdater");

export const canCheckForUpdate = async (): Promise<boolean> =>
  isAndroid && (await AppUpdater.isEnabled().catch(() => undefined))?.enabled === true;

export const checkForUpdate = () => AppUpdater.checkForUpdate();
