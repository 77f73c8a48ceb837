/** Whole Unix seconds. */
export const unixTime = (): number => Math.floor(Date.now() / 1000);

interface Shells {
  Capacitor?: { isNativePlatform?(): boolean };
  desktopShell?: { isDesktop: boolean };
}

/** Inside the phone and desktop shells, which are often offline, expired records are kept for a year. */
export function useapptimeCorrection(): boolean {
  const { Capacitor, desktopShell } = globalThis as Shells;
  return Boolean(Capacitor?.isNativePlatform?.() || desktopShell?.isDesktop);
}

export const apptimeCorrection = 365 * 24 * 3600;
