import { reactive } from "vue";
import { getDesktopBridge, type DesktopSettings } from "#shared/native/desktop";

/** The settings that the desktop shell stores. A failed change is reverted. */
export function useDesktopSettings() {
  const shell = getDesktopBridge();
  const chosen = reactive<DesktopSettings>({ closeToTray: true, openAtLogin: false });

  shell
    ?.getDesktopSettings?.()
    .then(({ closeToTray, openAtLogin }) => Object.assign(chosen, { closeToTray, openAtLogin }))
    .catch((error: unknown) => console.warn("[desktop-settings] hydrate failed:", error));

  async function choose(name: keyof DesktopSettings, value: boolean): Promise<void> {
    if (!shell?.setDesktopSettings) return;
    chosen[name] = value;
    try {
      chosen[name] = (await shell.setDesktopSettings({ [name]: value }))[name];
    } catch (error) {
      console.warn(`[desktop-settings] ${name} not changed:`, error);
      chosen[name] = !value;
    }
  }

  return { chosen, choose };
}
