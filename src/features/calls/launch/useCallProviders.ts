import type { ShallowRef } from "vue";
import { useLiveQuery, type CallProvider } from "#entities/chat/db/index";
import { useChatStore } from "#entities/chat/store/index";

/** The account's own meeting links, in the order in which they were added. */
export function useCallProviders(): ShallowRef<CallProvider[]> {
  const chat = useChatStore();
  const list = async () => (await chat.chatDbKitRef?.callProviders.toArray()) ?? [];
  return useLiveQuery(list, () => chat.chatDbKitRef, []).data;
}
