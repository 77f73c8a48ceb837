const NETWORK_CHANGED = "network changed";
/** The server may respond this much later than the timeout in the request. */
const GRACE_MS = 20_000;
/** Proxies in front of a home server close idle connections, most after a minute, none before this time. */
const MIN_PROXY_TIMEOUT_MS = 25_000;

/**
 * Sends the sync requests. The server holds each back for up to a minute until there are new events. After a change of
 * network such a connection may be dead without an error.
 */
export class LongPoll {
  private pending?: AbortController;

  /** Ends the pending request with an empty response, after which the library sends the next one. */
  renew(): void {
    this.pending?.abort(NETWORK_CHANGED);
  }

  fetch = async (input: URL | RequestInfo, init?: RequestInit): Promise<Response> => {
    const { pathname, searchParams } = new URL(String(input));
    const since = searchParams.get("since");
    if (!since || !pathname.endsWith("/sync") || init?.signal?.aborted) return fetch(input, init);
    const pending = (this.pending = new AbortController());
    init?.signal?.addEventListener("abort", () => pending.abort());
    const startedAt = Date.now();
    const holdMs = Number(searchParams.get("timeout"));
    const abort = () => pending.abort(new TypeError("The home server does not answer"));
    const timer = holdMs ? setTimeout(abort, holdMs + GRACE_MS) : undefined;
    const isClosedByProxy = () => !pending.signal.aborted && Date.now() - startedAt > MIN_PROXY_TIMEOUT_MS;
    try {
      // with a cache, the browser would hold back the same request of another tab until this one has its response
      const response = await fetch(input, { ...init, cache: "no-store", signal: pending.signal });
      clearTimeout(timer);
      const complete = new Response(await response.text(), response); // a connection lost in the body is handled here, too
      if (response.status === 504 && isClosedByProxy()) throw new TypeError("The proxy has closed the connection");
      return complete;
    } catch (error) {
      if (!isClosedByProxy() && pending.signal.reason !== NETWORK_CHANGED) throw error;
      return Response.json({ next_batch: since });
    } finally {
      clearTimeout(timer);
    }
  };
}
