import { computed, type ComputedRef } from "vue";
import { looksLikeHashName } from "#entities/chat/messages/index";
import { useChatStore } from "#entities/chat/store/index";

/** What a person is called; nothing while only an id is known. Another person's new name draws nothing anew. */
export function usePersonName(address: () => string | undefined): ComputedRef<string | undefined> {
  const chat = useChatStore();
  return computed(() => {
    const id = address();
    const name = id && chat.getDisplayName(id);
    return name && !looksLikeHashName(name) ? name : undefined;
  });
}
