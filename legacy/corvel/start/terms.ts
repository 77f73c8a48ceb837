/** Whoever has the application from a phone's store accepts its terms first. */
import type { Host } from "../host";
import { keepText, storedText } from "../stored";

const KEY = "acceptterms";
const CLOSING_MS = 300;

const page = globalThis as { cordova?: unknown; halvorastore?: unknown };

export function acceptterms(app: Host, done?: () => void): void {
  if (!page.cordova || !page.halvorastore || storedText(KEY)) return done?.();
  const success = () => {
    keepText(KEY, new Date().toISOString());
    if (done) setTimeout(done, CLOSING_MS);
  };
  app.nav.api.load({ open: true, id: "terms", inWnd: true, essenseData: { success } });
}
