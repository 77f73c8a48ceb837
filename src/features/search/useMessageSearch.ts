import { computed, onScopeDispose, ref, shallowRef, watch } from "vue";
import { localToMessages, searchMessages, MIN_QUERY_LENGTH, useLiveQuery } from "#entities/chat/db/index";
import { searchText } from "#entities/chat/messages/index";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayMessage, DisplayRoom, LocalMessage } from "#entities/chat/types";
import { fold } from "#shared/lib/text/format";

const MAX_RESULTS = 20;
const MAX_ARRIVED = 500;

/** Finds the newest messages of all conversations that hold a text. What it has found shows while it goes on. */
export function useMessageSearch(query: () => string) {
  const chat = useChatStore();
  const wanted = computed(() => fold(query().trim()));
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

  const fits = (message: DisplayMessage) =>
    wanted.value.length >= MIN_QUERY_LENGTH && fold(searchText(message, chat.getLocalAlias)).includes(wanted.value);

  /** The newest row when the search began; those after it have arrived since. */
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
    const { signal } = (running = new AbortController());
    const kit = chat.chatDbKitRef;
    stored.value = stored.value.filter(fits);
    isSearching.value = !!kit && wanted.value.length >= MIN_QUERY_LENGTH;
    if (!kit || !isSearching.value) return;
    try {
      newest.value = Number((await kit.db.messages.toCollection().lastKey()) ?? 0);
      const options = { rooms: roomsToSearch(), resolveName: chat.getLocalAlias, signal };
      for await (const messages of searchMessages(kit, wanted.value, options)) stored.value = messages;
    } catch (error) {
      if (!signal.aborted) console.warn("[search] messages not searched:", error);
    }
    if (!signal.aborted) isSearching.value = false;
  }
  // right after the start the database is still being opened, and then the rooms come
  watch([wanted, () => chat.chatDbKitRef, () => chat.sortedRooms.length], search, { immediate: true });

  const roomOf = ({ roomId }: DisplayMessage): DisplayRoom | undefined =>
    chat.sortedRooms.find(({ id }) => id === roomId);
  const found = computed(() => {
    const messages = new Map([...stored.value, ...localToMessages(arrived.value)].map((one) => [one._key, one]));
    return [...messages.values()]
      .filter((message) => fits(message) && roomOf(message))
      .sort((a, b) => b.timestamp - a.timestamp)
      .slice(0, MAX_RESULTS);
  });
  return { found, isSearching, roomOf };
}
