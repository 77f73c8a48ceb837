/**
 * Registers the service worker that sends requests through Tor, and gives it the settings. Loaded before the first request,
 * and only in shells that can run Tor.
 */
import type { Pinia } from "pinia";
import { computed, watch } from "vue";
import { settings } from "#shared/config/settings";
import { translate } from "#shared/i18n/index";
import { afterAppReady } from "#shared/lib/loading/appReady";
import { bootStatus } from "#shared/lib/loading/bootStatus";
import { announceReconnection } from "#shared/lib/page/connectivity";
import { runAsLeader } from "#shared/lib/async/leaderElection";
import { sleep, withTimeout } from "#shared/lib/async/timeout";
import { useToast } from "#shared/lib/page/toast";
import { isAndroid } from "#shared/native/platform";
import { getFetchBridge } from "#shared/native/fetchBridge";
import { setTorReady, torIsRequired, torMode } from "#shared/native/torChoice";
import { shouldRouteThroughTor, toNativeBridgeType } from "#shared/native/torRules";
import { startFetchRelay } from "./fetchRelay";
import { torService } from "./tor/torService";
import { useTorStore } from "./tor/torStore";
import { Broadcaster } from "./worker/broadcaster";
import {
  ALT_TRANSPORT_ACTIVE,
  CLAIM,
  DESKTOP,
  PHONE,
  RETIRE,
  SERVICE_WORKER,
  TRANSPORT_POLICY,
  type TransportPolicy,
} from "./worker/messages";

/** Only for information: browsers detect a new worker by its content. */
const APP_VERSION = "dev";
const CONTROL_TIMEOUT_MS = 5000;
const DAEMON_DELAY_MS = 2000;

/** Resolves when the worker controls all requests, if Tor is enabled. Rejects if that fails in the mode "always". */
export async function startTransport(pinia: Pinia): Promise<void> {
  const tor = useTorStore(pinia);
  await tor.init();
  if (torIsRequired()) blockDirectConnections();

  const policy = computed((): TransportPolicy => ({
    mode: torMode.value,
    directHosts: settings.directHosts,
    isReady: tor.isReady,
    ...(isAndroid && { port: torService.proxyPort.value }),
  }));
  answerWorker(() => policy.value);
  watch(
    () => tor.isReady,
    (isReady) => {
      setTorReady(isReady);
      if (isReady && torIsRequired()) announceReconnection();
    },
    { immediate: true },
  );
  watch(torIsRequired, (required) => {
    if (!required) return offerReload();
    blockDirectConnections();
    if (!navigator.serviceWorker?.controller) location.reload(); // starts again, since the worker is required now
  });
  if (isAndroid) void startDaemon(tor);

  const registering = register().then((registration) => {
    const post = () => postToWorkers(registration, TRANSPORT_POLICY, { ...policy.value });
    post();
    watch(policy, post, { flush: "sync" });
    return registration;
  });
  const controlled = registering.then(whenControlled).catch((error: unknown) => {
    if (torIsRequired()) throw error;
    console.warn("[Transport] Requests don't go through Tor:", error);
  });
  if (torMode.value === "neveruse") return;
  bootStatus.setStep("tor");
  await controlled;
}

async function register(): Promise<ServiceWorkerRegistration> {
  if (!navigator.serviceWorker) throw new Error("Service Workers not supported — transport proxy disabled");
  if (!/^https?:$/.test(location.protocol))
    throw new Error(`Service Workers not supported on ${location.protocol} — transport proxy disabled`);
  const query = new URLSearchParams(isAndroid ? { platform: PHONE, appVersion: APP_VERSION } : { platform: DESKTOP });
  return navigator.serviceWorker.register(`./service-worker.js?${query}`, { updateViaCache: "none" });
}

const workersOf = ({ installing, waiting, active }: ServiceWorkerRegistration) =>
  [installing, waiting, active].filter((worker) => worker !== null);

function postToWorkers(registration: ServiceWorkerRegistration, name: string, data?: unknown): void {
  for (const worker of workersOf(registration)) worker.postMessage({ name, data });
}

/** Waits until the newest worker controls the page. If the old one stays busy, that one is used for now. */
async function whenControlled(registration: ServiceWorkerRegistration): Promise<void> {
  const { serviceWorker } = navigator;
  await withTimeout(registration.update(), CONTROL_TIMEOUT_MS, "Service Worker update").catch((error) =>
    console.warn("[Transport] No newer worker:", error),
  );
  const newest = workersOf(registration)[0];
  if (newest !== registration.active) registration.active?.postMessage({ name: RETIRE });
  const limit = AbortSignal.timeout(CONTROL_TIMEOUT_MS);
  while (serviceWorker.controller !== newest && !limit.aborted) {
    // after a forced reload, the page has no worker until it is claimed
    if (newest?.state === "activated") newest.postMessage({ name: CLAIM });
    const { promise: change, resolve } = Promise.withResolvers<unknown>();
    serviceWorker.addEventListener("controllerchange", resolve, { once: true });
    newest?.addEventListener("statechange", resolve, { once: true });
    await Promise.race([change, sleep(CONTROL_TIMEOUT_MS, limit).catch(() => {})]);
  }
  if (!serviceWorker.controller) throw new Error("The connection through Tor could not be secured");
}

function answerWorker(policy: () => TransportPolicy): void {
  const channel = new Broadcaster(SERVICE_WORKER);
  channel.handle(TRANSPORT_POLICY, policy);
  channel.handle(ALT_TRANSPORT_ACTIVE, (url: string) =>
    shouldRouteThroughTor(url, async () =>
      isAndroid ? torService.isUseWithTor(url) : !!(await getFetchBridge().invoke(ALT_TRANSPORT_ACTIVE, url)),
    ),
  );
  if (!isAndroid) runAsLeader("fetch-relay", startFetchRelay); // with two windows, each request would be sent twice
}

/** Waits until the room list is shown, since starting the daemon slows down the phone. */
async function startDaemon(tor: ReturnType<typeof useTorStore>): Promise<void> {
  await afterAppReady(DAEMON_DELAY_MS);
  if (!tor.isEnabled || torService.proxyPort.value) return;
  console.info("[TOR] Scheduling daemon start mode=", torMode.value, "bridge=", tor.bridgeType);
  torService.initBackground({ mode: torMode.value, bridgeType: toNativeBridgeType(tor.bridgeType) });
}

// Service workers don't see sockets and frames. Code that opens them checks `torIsRequired`; this policy blocks the rest.

let isBlocking = false;

function blockDirectConnections(): void {
  if (isBlocking) return;
  isBlocking = true;
  const frames = settings.directHosts.map((host) => `https://${host} https://*.${host}`).join(" ");
  const meta = document.createElement("meta");
  meta.httpEquiv = "Content-Security-Policy";
  meta.content = `connect-src http: https: data: blob:; frame-src ${frames || "'none'"}`;
  document.head.append(meta);
}

/** A content security policy can't be removed without a reload. */
function offerReload(): void {
  const reload = { label: translate("tor.reload"), run: () => location.reload() };
  useToast().toast(translate("tor.reloadHint"), "info", 10_000, reload);
}
