/** Finds conversations by their title and by names of their members, including the user's private names. */
import { computed, type ComputedRef } from "vue";
import { useUserStore } from "#entities/platform/profiles/index";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayRoom } from "#entities/chat/types";
import { othersIn, roomTitle } from "#features/rooms/index";
import { fold } from "#shared/lib/text/format";

/** Shorter texts match some address by chance. */
const MIN_ADDRESS_QUERY = 5;

/** Rooms with a shorter title and fewer names come first, since the query matches a larger part of them. */
export function useChatSearch(query: () => string) {
  const chat = useChatStore();
  const people = useUserStore();

  function searchable(room: DisplayRoom) {
    const addresses = othersIn(room);
    const names = addresses.flatMap((address) => [chat.getLocalAlias(address), people.getUser(address)?.name]);
    const text = fold([...new Set([roomTitle(room), ...names])].filter(Boolean).join(" "));
    return { room, text, addresses: addresses.join(" ").toLowerCase() };
  }

  /** Cached for each room, so that typing and changes of other rooms don't build it again. */
  const texts = new WeakMap<DisplayRoom, ComputedRef<ReturnType<typeof searchable>>>();
  function textOf(room: DisplayRoom) {
    const text = texts.get(room) ?? computed(() => searchable(room));
    texts.set(room, text);
    return text.value;
  }
  const found = computed<{ searchedText: string; rooms: DisplayRoom[] }>((before) => {
    const searchedText = fold(query().trim());
    if (!searchedText) return { searchedText, rooms: [] };
    // rows that are shown already keep their order and come first, also when more names are loaded: their ranks are negative
    const shown = before?.searchedText === searchedText ? before.rooms : [];
    const shownRanks = new Map(shown.map(({ id }, index) => [id, index - shown.length]));
    const rank = ({ room, text }: ReturnType<typeof searchable>) => shownRanks.get(room.id) ?? text.length;
    const rooms = chat.sortedRooms
      .map(textOf)
      .filter(
        ({ text, addresses }) =>
          text.includes(searchedText) || (searchedText.length >= MIN_ADDRESS_QUERY && addresses.includes(searchedText)),
      )
      .sort((a, b) => rank(a) - rank(b))
      .map(({ room }) => room);
    return { searchedText, rooms };
  });
  return computed(() => found.value.rooms);
}
