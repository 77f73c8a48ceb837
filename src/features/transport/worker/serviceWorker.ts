/**
 * The service worker of the Android and desktop applications, which sends requests through Tor according to the mode. In the
 * mode "always", a request fails if Tor is not available. Responses are not cached.
 */
import { isInDomains } from "#shared/lib/text/domains";
import { Broadcaster } from "./broadcaster";
import { FetchReceiver } from "./fetchReceiver";
import {
  ALT_TRANSPORT_ACTIVE,
  CLAIM,
  DESKTOP,
  EXTENDED_FETCH,
  NETWORK_STATS,
  RETIRE,
  SERVICE_WORKER,
  TRANSPORT_POLICY,
  type NetworkStatsMessage,
  type TrafficTotals,
  type TransportPolicy,
} from "./messages";
import { worker } from "./scope";

const platform = new URL(location.href).searchParams.get("platform");
const swBroadcaster = new Broadcaster(SERVICE_WORKER);
const fetchByShell = platform === DESKTOP ? FetchReceiver.init(EXTENDED_FETCH) : undefined;

const networkTotalStats: TrafficTotals = {
  totalTorBytes: 0,
  torSuccessCount: 0,
  directSuccessCount: 0,
  torFailCount: 0,
  directFailCount: 0,
  torBytes: 0,
  directBytes: 0,
};

// The browser stops an idle worker, so the policy is stored for the next start.

const CACHE = "transport";
const POLICY_PATH = "/transport-policy";
let policy: TransportPolicy | undefined;

async function storePolicy(): Promise<void> {
  const { port: _, ...stored } = { ...policy!, isReady: false }; // without the port, which another application may use by then
  await (await caches.open(CACHE)).put(POLICY_PATH, Response.json(stored));
}

/** Asks the page, since the stored policy doesn't show whether Tor is running. Without a response, requests are blocked. */
async function loadPolicy(): Promise<TransportPolicy> {
  const stored: TransportPolicy | undefined = await (await caches.match(POLICY_PATH, { cacheName: CACHE }))?.json();
  const found = stored?.mode === "neveruse" ? stored : await swBroadcaster.invoke<TransportPolicy>(TRANSPORT_POLICY);
  if (found) policy ??= found; // unless the page has sent a newer one meanwhile
  return policy ?? stored ?? { mode: "always", directHosts: [], isReady: false };
}

let loadingPolicy: Promise<TransportPolicy> | undefined;

const currentPolicy = async (): Promise<TransportPolicy> =>
  policy ?? (loadingPolicy ??= loadPolicy().finally(() => (loadingPolicy = undefined)));

/**
 * In the mode "auto", the shell knows which hosts can't be reached directly. Its response for a host is cached this long.
 */
const HOST_CACHE_MS = 30_000;
const hosts = new Map<string, Promise<boolean>>();

function needsTor(url: string): Promise<boolean> {
  const { host } = new URL(url);
  const known = hosts.get(host);
  if (known) return known;
  const asking = swBroadcaster.invoke(ALT_TRANSPORT_ACTIVE, url).then((answer) => answer === true);
  hosts.set(host, asking);
  setTimeout(() => hosts.delete(host), HOST_CACHE_MS);
  return asking;
}

/** Functions that reject running requests. A long poll continues here even after its page was closed. */
const running = new Set<(reason: Error) => void>();

worker.addEventListener("message", (event) => {
  const { name, data } = event.data as { name: string; data: TransportPolicy };
  if (name === CLAIM) event.waitUntil(worker.clients.claim());
  if (name === RETIRE) for (const end of running) end(new TypeError("A newer service worker takes over"));
  if (name !== TRANSPORT_POLICY) return;
  policy = data;
  hosts.clear();
  event.waitUntil(storePolicy());
});

worker.addEventListener("install", () => {
  console.info("Service Worker was successfully installed");
  void worker.skipWaiting();
});

worker.addEventListener("activate", () => {
  console.info("Service Worker was successfully activated");
  void worker.clients.claim();
});

worker.addEventListener("fetch", (event) => {
  const { url, method } = event.request;
  // the application's own files load before a page exists that could send the policy
  if (new URL(url).origin === location.origin || !/^https?:/.test(url)) return;
  if (policy?.mode === "neveruse" && method !== "GET") return; // uploads through a worker don't report their progress
  event.respondWith(
    new Promise((resolve, reject) => {
      running.add(reject);
      void answer(event.request)
        .then(resolve, reject)
        .finally(() => running.delete(reject));
    }),
  );
});

async function answer(request: Request): Promise<Response> {
  const { url } = request;
  const current = await currentPolicy();
  const isDirect = current.mode === "neveruse" || isInDomains(new URL(url).hostname, current.directHosts);
  const throughTor = !isDirect && (current.mode === "always" || (current.isReady && (await needsTor(url))));
  // a host that is allowed directly must not redirect to others
  const fetchDirectly = () => fetch(request, current.mode === "always" ? { redirect: "error" } : undefined);
  return countBytes(url, throughTor ? fetchThroughTor(request, current) : fetchDirectly(), throughTor);
}

/** Default port of the phone's local proxy, in case the reported port belongs to another service. */
const PROXY_PORT = 8181;

async function fetchThroughTor(request: Request, { mode, isReady, port }: TransportPolicy): Promise<Response> {
  if (!isReady) throw new TypeError("Tor is not ready");
  if (fetchByShell) return fetchByShell(request);
  const { method, headers, url } = request;
  const options: RequestInit = {
    method,
    headers,
    body: /^(GET|HEAD)$/.test(method) ? undefined : await request.arrayBuffer(),
    // the proxy follows redirects itself; the browser would follow them without the proxy
    redirect: mode === "always" ? "error" : request.redirect,
    credentials: "omit",
    referrerPolicy: "no-referrer",
  };
  const ask = (proxyPort: number) => fetch(`http://127.0.0.1:${proxyPort}/${encodeURIComponent(url)}`, options);
  if (!port || port === PROXY_PORT) return ask(PROXY_PORT);
  return ask(port).catch(() => ask(PROXY_PORT));
}

/** Counts the bytes of a response and reports them. */
async function countBytes(url: string, answering: Promise<Response>, throughTor: boolean): Promise<Response> {
  const report = (message: Partial<NetworkStatsMessage>) =>
    swBroadcaster.send(NETWORK_STATS, { ...message, url, totalStats: { ...networkTotalStats } });
  let response: Response;
  try {
    response = await answering;
  } catch (reason) {
    networkTotalStats[throughTor ? "torFailCount" : "directFailCount"]++;
    report({ status: "failed", reason, ...(throughTor && { torUsed: true }) });
    throw reason;
  }

  const torUsed = throughTor && (!fetchByShell || response.headers.get("#merelin-proxy-transport") === "tor");
  let bytesLength = 0;
  const end = () => {
    networkTotalStats[torUsed ? "torSuccessCount" : "directSuccessCount"]++;
    networkTotalStats[torUsed ? "totalTorBytes" : "directBytes"] += bytesLength;
    report({ status: "success", ...(throughTor && { torUsed }), bytesLength });
  };
  // media players need the original headers of partial responses
  if (!response.body || response.status === 206) {
    bytesLength = Number(response.headers.get("content-length"));
    end();
    return response;
  }
  const counter = new TransformStream<Uint8Array, Uint8Array>({
    transform(chunk, controller) {
      bytesLength += chunk.byteLength;
      controller.enqueue(chunk);
    },
    flush: end,
  });
  return new Response(response.body.pipeThrough(counter), response);
}
