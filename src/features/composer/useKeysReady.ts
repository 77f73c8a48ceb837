import { useTimeoutFn } from "@vueuse/core";
import { computed, watch } from "vue";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayRoom } from "#entities/chat/types";

/** For loading the keys of a room that was just opened. */
const GRACE_MS = 2000;

/** Whether a text can be sent: in a chat of two it is encrypted, which requires the other person's published keys. */
export function useKeysReady(room: () => DisplayRoom | undefined) {
  const chat = useChatStore();
  const grace = useTimeoutFn(() => {}, GRACE_MS);
  watch(
    () => room()?.id,
    () => void grace.start(),
  );
  return computed(() => {
    const { id = "", isGroup } = room() ?? {};
    const isShared = !!chat.forwarding?.isShared; // the outbox keeps shared content until the keys are there
    return !id || isGroup || isShared || grace.isPending.value || chat.peerKeysStatus.get(id) !== "missing";
  });
}
