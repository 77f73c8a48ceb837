/** Proves that nothing leaves past Tor: what came from a browser and not through the local Tor proxy is listed. */
import type { IncomingMessage } from "node:http";

/** The Tor proxy marks what it forwards with this header. */
export const TOR_MARK = "x-through-tor";

/** By the browser's name, as its requests tell it. */
const watched = new Map<string, string[]>();

export function noteRequest({ method, url, headers }: IncomingMessage): void {
  if (headers[TOR_MARK]) return;
  const kind = headers.upgrade ?? method;
  for (const [browser, requests] of watched)
    if (headers["user-agent"]?.includes(browser)) requests.push(`${kind} ${headers.host}${url}`);
}

/** What a browser has sent directly since it was first asked for. */
export function directRequests(browser: string): string[] {
  const requests = watched.get(browser) ?? [];
  watched.set(browser, requests);
  return requests;
}
