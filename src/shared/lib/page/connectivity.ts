/** Whether the device is online, and its type of connection: from the browser's events and, in the phone shell, its plugin. */
import { readonly, ref } from "vue";
import { isNative } from "#shared/native/platform";

export type ConnectionType = "wifi" | "cellular" | "ethernet" | "none" | "unknown";

export interface ConnectivityChange {
  connected: boolean;
  type: ConnectionType;
  previousConnected: boolean;
  previousType: ConnectionType;
}

/** The browser's network information, where it has any. */
interface NetworkInformation extends EventTarget {
  type?: string;
  effectiveType?: string;
}

const isOnline = ref(globalThis.navigator?.onLine ?? true);
const isSlow = ref(false);
const connectionType = ref<ConnectionType>("unknown");
const listeners = new Set<(change: ConnectivityChange) => void>();
let isStarted = false;

function update(connected: boolean, type: ConnectionType): void {
  if (connected === isOnline.value && type === connectionType.value) return;
  const change = { connected, type, previousConnected: isOnline.value, previousType: connectionType.value };
  isOnline.value = connected;
  connectionType.value = type;
  notify(change);
}

function notify(change: ConnectivityChange): void {
  for (const listener of listeners) {
    try {
      listener(change);
    } catch (error) {
      console.error("[connectivity] listener threw:", error);
    }
  }
}

function classify(information: NetworkInformation | undefined): ConnectionType {
  const type = information?.type ?? information?.effectiveType ?? "";
  if (type === "wifi" || type === "ethernet" || type === "none") return type;
  return /^(cellular|[2-5]g)$/i.test(type) ? "cellular" : "unknown";
}

function start(): void {
  if (isStarted) return;
  isStarted = true;
  const information = (navigator as { connection?: NetworkInformation }).connection;
  const checkConnection = () => update(navigator.onLine, navigator.onLine ? classify(information) : "none");
  const checkSpeed = () => (isSlow.value = /^(slow-2g|2g|3g)$/.test(information?.effectiveType ?? ""));
  addEventListener("online", checkConnection);
  addEventListener("offline", checkConnection);
  checkSpeed();
  information?.addEventListener("change", () => {
    checkSpeed();
    checkConnection();
  });
  if (isNative) void startNative();
}

async function startNative(): Promise<void> {
  try {
    const { Network } = await import("@capacitor/network");
    const apply = (status: { connected: boolean; connectionType?: ConnectionType }) =>
      update(status.connected, status.connectionType ?? "unknown");
    apply(await Network.getStatus());
    await Network.addListener("networkStatusChange", apply);
  } catch (error) {
    console.warn("[connectivity] The network plugin is unavailable; the browser's events serve instead:", error);
  }
}

export function useConnectivity() {
  start();
  return { isOnline: readonly(isOnline), isSlow: readonly(isSlow), connectionType: readonly(connectionType) };
}

/** Called when requests succeed again although the device was never offline. Code that waits for a connection then retries at once. */
export function announceReconnection(): void {
  dispatchEvent(new Event("online"));
  const [connected, type] = [isOnline.value, connectionType.value];
  notify({ connected, type, previousConnected: false, previousType: type });
}

/** Calls the listener at every change. Returns a function that unsubscribes. */
export function onNetworkChange(listener: (change: ConnectivityChange) => void): () => void {
  start();
  listeners.add(listener);
  return () => void listeners.delete(listener);
}
