/** Own messages stand in their conversation as soon as they are written, however busy the database is. */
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
    /** Those that a reading which begins now will find in the database, unless they are deleted by then. */
    findStored: () => unstored.value.filter((message) => stored.has(message)),
    forget,
    /** A room's rows with those that it lacks. */
    complete(roomId: string, rows: LocalMessage[]): LocalMessage[] {
      const known = new Set(rows.map(({ clientId }) => clientId));
      const lacking = unstored.value.filter((message) => message.roomId === roomId && !known.has(message.clientId));
      return lacking.length ? [...rows, ...lacking] : rows;
    },
  };
}
