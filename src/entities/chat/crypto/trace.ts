let isEnabled: boolean | undefined;

/** Logs the steps of encryption if "debug:crypto" is "1" in local storage when this is first called. */
export function cryptoTrace(tag: string, data: Record<string, unknown>): void {
  if (isEnabled === undefined) {
    try {
      isEnabled = localStorage.getItem("debug:crypto") === "1";
    } catch {
      isEnabled = false;
    }
  }
  if (isEnabled) console.warn(`[crypto-debug:${tag}]`, data);
}
