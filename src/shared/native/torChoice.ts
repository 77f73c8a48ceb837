/** Whether anything may, or must, go through Tor. Whoever opens a way past the service worker asks here. */
import { until } from "@vueuse/core";
import { readonly, ref } from "vue";
import { useStoredValue } from "#shared/lib/storage/storedValue";
import { isTorCapable } from "./platform";

export type TorMode = "neveruse" | "auto" | "always";
/** "install" comes from the desktop shell only, and is a kind of "running": both mean that Tor is not ready yet. */
export type TorStatus = "stopped" | "running" | "install" | "started" | "failed";

const MODE_SETTING = "tor_mode";
const readMode = () => useStoredValue<TorMode>(MODE_SETTING, "neveruse").value;
const mode = ref(readMode());
globalThis.window?.addEventListener("storage", () => void (mode.value = readMode())); // changed in another window

/** The person's choice. It decides alone: "always" holds whatever fails. */
export const torMode = readonly(mode);

export function storeTorMode(choice: TorMode): void {
  if (!useStoredValue<TorMode>(MODE_SETTING).setLSValue(choice)) throw new Error("no room for the choice"); // the next page would not know it
  mode.value = choice;
}

/**
 * Nothing may leave but through Tor. Whoever sends something that our service worker can't see (sockets, frames, calls) asks
 * here first. It can be watched.
 */
export const torIsRequired = (): boolean => isTorCapable && mode.value === "always";

/** Requests may go through Tor: a service worker then answers them. */
export const torIsOn = (): boolean => isTorCapable && mode.value !== "neveruse";

const isReady = ref(false);

/** Told by the transport: whether requests get through Tor now. */
export const setTorReady = (ready: boolean): void => void (isReady.value = ready);

/** Tor may take two minutes to start, and nothing gets through until then. Resolves at once where it isn't required. */
export const whenTorLetsThrough = (): Promise<unknown> => until(() => !torIsRequired() || isReady.value).toBe(true);
