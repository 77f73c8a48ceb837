/** Users who installed the application from a phone's app store have to accept its terms. */
import type { Host } from "../host";
import { writeText, readText } from "../localStorage";

const KEY = "acceptterms";
const CLOSING_DELAY_MS = 300;

const page = globalThis as { cordova?: unknown; halvorastore?: unknown };

export function acceptterms(app: Host, done?: () => void): void {
  if (!page.cordova || !page.halvorastore || readText(KEY)) return done?.();
  const success = () => {
    writeText(KEY, new Date().toISOString());
    if (done) setTimeout(done, CLOSING_DELAY_MS);
  };
  app.nav.api.load({ open: true, id: "terms", inWnd: true, essenseData: { success } });
}
