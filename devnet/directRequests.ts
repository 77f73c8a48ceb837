/** Lists the requests that a browser has sent without the local Tor proxy, so that tests can check that there are none. */
import type { IncomingMessage } from "node:http";

/** The Tor proxy adds this header to the requests that it forwards. */
export const TOR_HEADER = "x-through-tor";

/** Requests by a part of the browser's user agent. */
const watched = new Map<string, string[]>();

export function recordRequest({ method, url, headers }: IncomingMessage): void {
  if (headers[TOR_HEADER]) return;
  const kind = headers.upgrade ?? method;
  for (const [browser, requests] of watched)
    if (headers["user-agent"]?.includes(browser)) requests.push(`${kind} ${headers.host}${url}`);
}

/** The browser's direct requests. They are recorded from the first call on. */
export function directRequests(browser: string): string[] {
  const requests = watched.get(browser) ?? [];
  watched.set(browser, requests);
  return requests;
}
