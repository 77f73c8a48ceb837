import { useTimeoutFn } from "@vueuse/core";
import { computed, watch } from "vue";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayRoom } from "#entities/chat/types";

/** The keys of a room that was just opened may still be on their way. */
const GRACE_MS = 2000;

/** Whether a text can leave, now or later: to one person it must be encrypted, and that takes the keys that they have published. */
export function useKeysReady(room: () => DisplayRoom | undefined) {
  const chat = useChatStore();
  const grace = useTimeoutFn(() => {}, GRACE_MS);
  watch(
    () => room()?.id,
    () => void grace.start(),
  );
  return computed(() => {
    const { id = "", isGroup } = room() ?? {};
    const isShared = !!chat.forwarding?.isShared; // it can wait here rather than in the other application
    return !id || isGroup || isShared || grace.isPending.value || chat.peerKeysStatus.get(id) !== "missing";
  });
}
