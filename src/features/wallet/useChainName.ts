import { computed, ref, type ComputedRef } from "vue";
import { loadPlatform } from "#entities/platform/index";
import { useUserStore } from "#entities/platform/profiles/index";

/**
 * The receiver's name on the chain, where each name belongs to one account. Undefined while the platform's proxies return
 * different names.
 */
export function useChainName(address: string): ComputedRef<string | undefined> {
  const profiles = useUserStore();
  void profiles.loadUserIfMissing(address);
  const confirmed = ref<string>();
  const isUnresponsive = ref(false);
  loadPlatform()
    .then((platform) => platform.people.confirmedName(address))
    .then(
      (name) => (confirmed.value = name),
      () => (isUnresponsive.value = true),
    );
  return computed(() => {
    const profile = profiles.getUser(address);
    return isUnresponsive.value && !profile?.unconfirmed ? profile?.name : confirmed.value;
  });
}
