/**
 * Whether requests may, or must, go through Tor. The service worker routes ordinary requests. Code that uses sockets, frames or calls
 * must check `torIsRequired` itself.
 */
import { until } from "@vueuse/core";
import { readonly, ref } from "vue";
import { useStoredValue } from "#shared/lib/storage/storedValue";
import { isTorCapable } from "./platform";

export type TorMode = "neveruse" | "auto" | "always";
/** Tor is not ready yet while "running" or, on desktops, "install". */
export type TorStatus = "stopped" | "running" | "install" | "started" | "failed";

const MODE_SETTING = "tor_mode";
const readMode = () => useStoredValue<TorMode>(MODE_SETTING, "neveruse").value;
const mode = ref(readMode());
globalThis.window?.addEventListener("storage", () => void (mode.value = readMode())); // changed in another window

/** The user's choice. "always" also holds when Tor fails: nothing is sent directly then. */
export const torMode = readonly(mode);

export function storeTorMode(choice: TorMode): void {
  if (!useStoredValue<TorMode>(MODE_SETTING).setLSValue(choice)) throw new Error("the Tor mode was not stored"); // the next page would not know it
  mode.value = choice;
}

/** Whether nothing may be sent directly. Reactive. */
export const torIsRequired = (): boolean => isTorCapable && mode.value === "always";

/** Whether the service worker may route requests through Tor. */
export const torIsOn = (): boolean => isTorCapable && mode.value !== "neveruse";

const isReady = ref(false);

/** Called by the transport when Tor becomes ready or stops. */
export const setTorReady = (ready: boolean): void => void (isReady.value = ready);

/** Resolves when Tor is ready, which may take two minutes, or at once if it isn't required. */
export const waitForRequiredTor = (): Promise<unknown> => until(() => !torIsRequired() || isReady.value).toBe(true);
