let enabled: boolean | undefined;

/** Logs the steps of encryption if "debug:crypto" is "1" in local storage when this is first called. */
export function cryptoTrace(tag: string, data: Record<string, unknown>): void {
  if (enabled === undefined) {
    try {
      enabled = localStorage.getItem("debug:crypto") === "1";
    } catch {
      enabled = false;
    }
  }
  if (enabled) console.warn(`[crypto-debug:${tag}]`, data);
}
