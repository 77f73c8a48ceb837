import { computed, onScopeDispose, ref, shallowRef, watch } from "vue";
import { localToMessages, searchMessages, MIN_QUERY_LENGTH, useLiveQuery } from "#entities/chat/db/index";
import { searchText } from "#entities/chat/messages/index";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayMessage, DisplayRoom, LocalMessage } from "#entities/chat/types";
import { fold } from "#shared/lib/text/format";

const MAX_RESULTS = 20;
const MAX_ARRIVED = 500;

/** Searches the messages of all conversations. Results are shown while the search continues, the newest first. */
export function useMessageSearch(query: () => string) {
  const chat = useChatStore();
  const searchedText = computed(() => fold(query().trim()));
  const stored = shallowRef<DisplayMessage[]>([]);
  const isSearching = ref(false);
  let running = new AbortController();
  onScopeDispose(() => running.abort());

  const roomsToSearch = () =>
    chat.sortedRooms
      .filter(({ membership }) => membership === "join")
      .map(({ id, lastMessage, updatedAt }) => {
        const { lastMessageTimestamp, clearedAtTs } = chat.storedRoomMap.get(id) ?? {};
        return {
          id,
          lastMessageAt: lastMessageTimestamp || lastMessage?.timestamp || updatedAt,
          clearedAt: clearedAtTs,
        };
      });

  const isMatch = (message: DisplayMessage) =>
    searchedText.value.length >= MIN_QUERY_LENGTH &&
    fold(searchText(message, chat.getLocalAlias)).includes(searchedText.value);

  /** Id of the newest row at the start of the search. Later rows have arrived since. */
  const newest = ref<number>();
  const { data: arrived } = useLiveQuery<LocalMessage[]>(
    async () => {
      const kit = chat.chatDbKitRef;
      if (!kit || newest.value === undefined) return [];
      return kit.db.messages.where(":id").above(newest.value).reverse().limit(MAX_ARRIVED).toArray();
    },
    [newest, () => chat.chatDbKitRef],
    [],
  );

  async function search(): Promise<void> {
    running.abort();
    running = new AbortController();
    const { signal } = running;
    const kit = chat.chatDbKitRef;
    stored.value = stored.value.filter(isMatch);
    isSearching.value = !!kit && searchedText.value.length >= MIN_QUERY_LENGTH;
    if (!kit || !isSearching.value) return;
    try {
      newest.value = Number((await kit.db.messages.toCollection().lastKey()) ?? 0);
      const options = { rooms: roomsToSearch(), resolveName: chat.getLocalAlias, signal };
      for await (const messages of searchMessages(kit, searchedText.value, options)) stored.value = messages;
    } catch (error) {
      if (!signal.aborted) console.warn("[search] messages not searched:", error);
    }
    if (!signal.aborted) isSearching.value = false;
  }
  // searches again when the database or further rooms are loaded
  watch([searchedText, () => chat.chatDbKitRef, () => chat.sortedRooms.length], search, { immediate: true });

  const roomOf = ({ roomId }: DisplayMessage): DisplayRoom | undefined =>
    chat.sortedRooms.find(({ id }) => id === roomId);
  const found = computed(() => {
    const messages = new Map([...stored.value, ...localToMessages(arrived.value)].map((one) => [one._key, one]));
    return [...messages.values()]
      .filter((message) => isMatch(message) && roomOf(message))
      .sort((a, b) => b.timestamp - a.timestamp)
      .slice(0, MAX_RESULTS);
  });
  return { found, isSearching, roomOf };
}
