/** Whoever has the application from a phone's store accepts its terms first. */
import type { Host } from "../host.ts";

const KEY = "acceptterms";
const CLOSING_MS = 300;

const page = globalThis as { cordova?: unknown; halvorastore?: unknown };

function isAccepted(): boolean {
  try {
    return Boolean(localStorage.getItem(KEY));
  } catch {
    return false;
  }
}

export function acceptterms(app: Host, done?: () => void): void {
  if (!page.cordova || !page.halvorastore || isAccepted()) return done?.();
  const success = () => {
    try {
      localStorage.setItem(KEY, new Date().toISOString());
    } catch (error) {
      console.warn("[corvel] terms are asked again:", error);
    }
    if (done) setTimeout(done, CLOSING_MS);
  };
  app.nav.api.load({ open: true, id: "terms", inWnd: true, essenseData: { success } });
}
