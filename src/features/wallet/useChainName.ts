import { computed, type ComputedRef } from "vue";
import { useUserStore } from "#entities/platform/profiles/index";

/** Who gets coins is named as on the chain, where a name belongs to one account. Elsewhere a server can choose it. */
export function useChainName(address: string): ComputedRef<string | undefined> {
  const profiles = useUserStore();
  void profiles.loadUserIfMissing(address);
  return computed(() => profiles.getUser(address)?.name);
}
