/** What was encrypted for others before the account came in. One line stands for all of it, so loading more shows nothing. */
import { computed } from "vue";
import { useChatStore } from "#entities/chat/store/index";
import { isFromBefore } from "../bubble/index";

/** Behind so many that can't be read, nothing is looked for; a search or a quote still leads there. Half of what is shown at once. */
const LONGEST_PASSED = 150;

export function useBeforeJoining(roomId: string) {
  const chat = useChatStore();
  const { timeline } = chat;
  const joinedAt = computed(() => chat.storedRoomMap.get(roomId)?.joinedAt);
  const isReadable = (messages: typeof timeline.messages) =>
    messages.length < LONGEST_PASSED || !messages.every((message) => isFromBefore(message, joinedAt.value));

  return {
    joinedAt,
    hasOlder: computed(() => timeline.hasOlder && isReadable(timeline.messages.slice(0, LONGEST_PASSED))),
    hasNewer: computed(() => timeline.hasNewer && isReadable(timeline.messages.slice(-LONGEST_PASSED))),
  };
}
