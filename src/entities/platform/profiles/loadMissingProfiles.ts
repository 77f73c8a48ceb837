import { watch } from "vue";
import { CHAIN_ADDRESS_PATTERN } from "#entities/platform/chainAddress";
import { useConnectivity } from "#shared/lib/page/connectivity";
import { useUserStore } from "./userStore";

/** Loads missing profiles of the people that a component shows, and retries when the device is online again. */
export function loadMissingProfiles(shown: () => (string | undefined)[]): void {
  const people = useUserStore();
  const { isOnline } = useConnectivity();
  const isMissing = (address: string) => CHAIN_ADDRESS_PATTERN.test(address) && !people.getUser(address);
  const load = ([addresses]: [string, boolean]) => people.enqueueProfiles(addresses.split(" ").filter(isMissing));
  watch([() => shown().join(" "), isOnline], load, { immediate: true });
}
