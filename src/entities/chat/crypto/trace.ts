let enabled: boolean | undefined;

/** Tells what encryption does, when "debug:crypto" was "1" in local storage at the page's first trace. */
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
