/** Own messages are on screen as soon as they are sent. Until the database has them, they are kept here. */
import { shallowRef, watch } from "vue";
import type { LocalMessage } from "#entities/chat/types";
import type { ChatState } from "../state";

export function useUnstoredMessages(state: ChatState) {
  const unstored = shallowRef<readonly LocalMessage[]>([]);
  const stored = new WeakSet<LocalMessage>();
  const forget = (messages: readonly LocalMessage[]) => {
    if (messages.length) unstored.value = unstored.value.filter((message) => !messages.includes(message));
  };

  watch(
    state.chatDbKitRef,
    (kit) => {
      unstored.value = [];
      if (!kit) return;
      kit.onSending = (messages, storing) => {
        unstored.value = [...unstored.value, ...messages];
        storing.then(
          () => messages.forEach((message) => stored.add(message)),
          () => forget(messages),
        );
      };
    },
    { immediate: true, flush: "sync" },
  );

  return {
    /** Messages that the database has by now: once a query that starts now has ended, they can be forgotten. */
    findStored: () => unstored.value.filter((message) => stored.has(message)),
    forget,
    /** Adds the room's messages that are missing in `rows`. */
    addTo(rows: LocalMessage[], roomId: string): LocalMessage[] {
      const storedIds = new Set(rows.map(({ clientId }) => clientId));
      const missing = unstored.value.filter((message) => message.roomId === roomId && !storedIds.has(message.clientId));
      return missing.length ? [...rows, ...missing] : rows;
    },
  };
}
