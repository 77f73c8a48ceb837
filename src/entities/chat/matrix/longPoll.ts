const MOVED = "another network";
/** A server answers when the time is over for which it was asked to wait, or a little later. */
const LATENESS_MS = 20_000;
/** Proxies before a home server end what is silent for long, most after a minute, none sooner than this. */
const CUT_MS = 25_000;

/**
 * A sync request waits up to a minute for news. When the device has changed its network meanwhile, the connection may be
 * dead without a word.
 */
export class LongPoll {
  private waiting?: AbortController;

  /** Ends what waits as if there were no news; the library then asks again. */
  renew(): void {
    this.waiting?.abort(MOVED);
  }

  fetch = async (input: URL | RequestInfo, init?: RequestInit): Promise<Response> => {
    const { pathname, searchParams } = new URL(String(input));
    const since = searchParams.get("since");
    if (!since || !pathname.endsWith("/sync") || init?.signal?.aborted) return fetch(input, init);
    const waiting = (this.waiting = new AbortController());
    init?.signal?.addEventListener("abort", () => waiting.abort());
    const begun = Date.now();
    const patience = Number(searchParams.get("timeout"));
    const giveUp = () => waiting.abort(new TypeError("The home server does not answer"));
    const silence = patience ? setTimeout(giveUp, patience + LATENESS_MS) : undefined;
    const noNews = () => Response.json({ next_batch: since });
    const isCutByProxy = () => !waiting.signal.aborted && Date.now() - begun > CUT_MS;
    try {
      // with a cache, the browser would let another account's tab that asks for the same address wait for this answer
      const response = await fetch(input, { ...init, cache: "no-store", signal: waiting.signal });
      clearTimeout(silence);
      const answer = new Response(await response.text(), response); // whole: what ends it midway is no error of the sync
      if (response.status === 504 && isCutByProxy()) throw new TypeError("The proxy waits no longer");
      return answer;
    } catch (error) {
      if (!isCutByProxy() && waiting.signal.reason !== MOVED) throw error;
      return noNews();
    } finally {
      clearTimeout(silence);
    }
  };
}
