import { computed, type ComputedRef } from "vue";
import { looksLikeHashName } from "#entities/chat/messages/index";
import { useChatStore } from "#entities/chat/store/index";
import { loadMissingProfiles } from "#entities/platform/profiles/index";
import { CHAIN_ADDRESS_PATTERN } from "#entities/platform/chainAddress";

/**
 * A person's name, or the shortened address until the profile is loaded. Undefined for ids that belong to no account. It
 * changes only with this person's name, so that other names don't render the component again.
 */
export function usePersonName(address: () => string | undefined): ComputedRef<string | undefined> {
  const chat = useChatStore();
  loadMissingProfiles(() => [address()]);
  return computed(() => {
    const id = address();
    const name = id && chat.getDisplayName(id);
    return name && (CHAIN_ADDRESS_PATTERN.test(id) || !looksLikeHashName(name)) ? name : undefined;
  });
}
