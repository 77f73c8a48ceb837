import { computed, type ComputedRef } from "vue";
import { looksLikeHashName } from "#entities/chat/messages/index";
import { useChatStore } from "#entities/chat/store/index";
import { askForProfiles } from "#entities/platform/profiles/index";
import { CHAIN_ADDRESS_PATTERN } from "#entities/platform/chainAddress";

/**
 * What a person is called: until the name is here by the short address, so that people are told apart. Nothing for who is no
 * account. Another person's new name draws nothing anew.
 */
export function usePersonName(address: () => string | undefined): ComputedRef<string | undefined> {
  const chat = useChatStore();
  askForProfiles(() => [address()]);
  return computed(() => {
    const id = address();
    const name = id && chat.getDisplayName(id);
    return name && (CHAIN_ADDRESS_PATTERN.test(id) || !looksLikeHashName(name)) ? name : undefined;
  });
}
