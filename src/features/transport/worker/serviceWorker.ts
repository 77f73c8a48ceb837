/**
 * Stands between the page and the network in the Android and desktop shells, and sends through Tor what belongs there. The
 * mode decides alone: on "always" a request that can't go through Tor fails. Nothing is cached.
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
import { worker } from "./types";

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

// The policy. The browser ends an idle worker, and the next one starts with what was kept.

const CACHE = "transport";
const KEPT_POLICY = "/transport-policy";
let policy: TransportPolicy | undefined;

async function keepPolicy(): Promise<void> {
  const { port: _, ...kept } = { ...policy!, isReady: false }; // another application may listen at that port by then
  await (await caches.open(CACHE)).put(KEPT_POLICY, Response.json(kept));
}

/** Only the page knows whether Tor runs. Without any word of it, nothing leaves. */
async function findPolicy(): Promise<TransportPolicy> {
  const kept: TransportPolicy | undefined = await (await caches.match(KEPT_POLICY, { cacheName: CACHE }))?.json();
  const found = kept?.mode === "neveruse" ? kept : await swBroadcaster.invoke<TransportPolicy>(TRANSPORT_POLICY);
  if (found) policy ??= found; // the page may have sent a newer one meanwhile
  return policy ?? kept ?? { mode: "always", directHosts: [], isReady: false };
}

let finding: Promise<TransportPolicy> | undefined;

const currentPolicy = async (): Promise<TransportPolicy> =>
  policy ?? (finding ??= findPolicy().finally(() => (finding = undefined)));

/** In the mode "auto" the shell knows which hosts can't be reached directly. It is asked once for each within 30 s. */
const ASK_AGAIN_MS = 30_000;
const hosts = new Map<string, Promise<boolean>>();

function needsTor(url: string): Promise<boolean> {
  const { host } = new URL(url);
  const known = hosts.get(host);
  if (known) return known;
  const asking = swBroadcaster.invoke(ALT_TRANSPORT_ACTIVE, url).then((answer) => answer === true);
  hosts.set(host, asking);
  setTimeout(() => hosts.delete(host), ASK_AGAIN_MS);
  return asking;
}

/** How to end the requests that wait for an answer. A long poll goes on here when its page has gone. */
const running = new Set<(reason: Error) => void>();

worker.addEventListener("message", (event) => {
  const { name, data } = event.data as { name: string; data: TransportPolicy };
  if (name === CLAIM) event.waitUntil(worker.clients.claim());
  if (name === RETIRE) for (const end of running) end(new TypeError("A newer service worker takes over"));
  if (name !== TRANSPORT_POLICY) return;
  policy = data;
  hosts.clear();
  event.waitUntil(keepPolicy());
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
  // the application's own files: they must come when no page is there to be asked
  if (new URL(url).origin === location.origin || !/^https?:/.test(url)) return;
  if (policy?.mode === "neveruse" && method !== "GET") return; // what a worker uploads reports no progress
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
  // a host that may be reached directly must not lead to others
  const fetchDirectly = () => fetch(request, current.mode === "always" ? { redirect: "error" } : undefined);
  return counted(url, throughTor ? fetchThroughTor(request, current) : fetchDirectly(), throughTor);
}

/** Where the phone's local proxy is when the port that the daemon tells is that of something else. */
const PROXY_PORT = 8181;

async function fetchThroughTor(request: Request, { mode, isReady, port }: TransportPolicy): Promise<Response> {
  if (!isReady) throw new TypeError("Tor is not ready");
  if (fetchByShell) return fetchByShell(request);
  const { method, headers, url } = request;
  const options: RequestInit = {
    method,
    headers,
    body: /^(GET|HEAD)$/.test(method) ? undefined : await request.arrayBuffer(),
    // the proxy follows redirects itself; one that it passed back would be followed past it
    redirect: mode === "always" ? "error" : request.redirect,
    credentials: "omit",
    referrerPolicy: "no-referrer",
  };
  const ask = (proxyPort: number) => fetch(`http://127.0.0.1:${proxyPort}/${encodeURIComponent(url)}`, options);
  if (!port || port === PROXY_PORT) return ask(PROXY_PORT);
  return ask(port).catch(() => ask(PROXY_PORT));
}

/** Counts the bytes while they pass. */
async function counted(url: string, answering: Promise<Response>, throughTor: boolean): Promise<Response> {
  const tell = (message: Partial<NetworkStatsMessage>) =>
    swBroadcaster.send(NETWORK_STATS, { ...message, url, totalStats: { ...networkTotalStats } });
  let response: Response;
  try {
    response = await answering;
  } catch (reason) {
    networkTotalStats[throughTor ? "torFailCount" : "directFailCount"]++;
    tell({ status: "failed", reason, ...(throughTor && { torUsed: true }) });
    throw reason;
  }

  const torUsed = throughTor && (!fetchByShell || response.headers.get("#merelin-proxy-transport") === "tor");
  let bytesLength = 0;
  const end = () => {
    networkTotalStats[torUsed ? "torSuccessCount" : "directSuccessCount"]++;
    networkTotalStats[torUsed ? "totalTorBytes" : "directBytes"] += bytesLength;
    tell({ status: "success", ...(throughTor && { torUsed }), bytesLength });
  };
  // players need headers of partial answers that a copy would lose
  if (!response.body || response.status === 206) {
    bytesLength = Number(response.headers.get("content-length"));
    end();
    return response;
  }
  const counter = new TransformStream<Uint8Array, Uint8Array>({
    transform(chunk, passedOn) {
      bytesLength += chunk.byteLength;
      passedOn.enqueue(chunk);
    },
    flush: end,
  });
  return new Response(response.body.pipeThrough(counter), response);
}
