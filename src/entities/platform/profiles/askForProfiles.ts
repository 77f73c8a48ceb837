import { watch } from "vue";
import { CHAIN_ADDRESS_PATTERN } from "#entities/platform/chainAddress";
import { useConnectivity } from "#shared/lib/page/connectivity";
import { useUserStore } from "./userStore";

/** Loads the missing profiles of the people that a component shows, and tries again once the network is back. */
export function askForProfiles(shown: () => (string | undefined)[]): void {
  const people = useUserStore();
  const { isOnline } = useConnectivity();
  const isMissing = (address: string) => CHAIN_ADDRESS_PATTERN.test(address) && !people.getUser(address);
  const ask = ([addresses]: [string, boolean]) => people.enqueueProfiles(addresses.split(" ").filter(isMissing));
  watch([() => shown().join(" "), isOnline], ask, { immediate: true });
}
