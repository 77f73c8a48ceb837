import { computed, ref, type ComputedRef } from "vue";
import { loadPlatform } from "#entities/platform/index";
import { useUserStore } from "#entities/platform/profiles/index";

/**
 * The name that a payment's receiver has on the chain, where each name belongs to one account. Undefined until two of the
 * platform's proxies agree on it. If that can't be checked, the last confirmed name is returned.
 */
export function useChainName(address: string): ComputedRef<string | undefined> {
  const profiles = useUserStore();
  void profiles.loadUserIfMissing(address);
  const confirmed = ref<string>();
  const hasFailed = ref(false);
  loadPlatform()
    .then((platform) => platform.people.confirmedName(address))
    .then(
      (name) => (confirmed.value = name),
      () => (hasFailed.value = true),
    );
  return computed(() => {
    const profile = profiles.getUser(address);
    return hasFailed.value && !profile?.unconfirmed ? profile?.name : confirmed.value;
  });
}
