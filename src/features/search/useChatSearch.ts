/** Finds conversations by their title and by the people in them, under any name that they are known by here. */
import { computed } from "vue";
import { useUserStore } from "#entities/platform/profiles/index";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayRoom } from "#entities/chat/types";
import { othersIn, roomTitle } from "#features/rooms/index";

/** Any few letters are in some address. */
const ADDRESS_FROM = 5;

/** The closer to the whole text of a room the query comes, the further up the room stands. */
export function useChatSearch(query: () => string) {
  const chat = useChatStore();
  const people = useUserStore();

  function searchable(room: DisplayRoom) {
    const addresses = othersIn(room);
    const names = addresses.flatMap((address) => [chat.getLocalAlias(address), people.getUser(address)?.name]);
    const text = [roomTitle(room), ...names].filter(Boolean).join(" ").toLowerCase();
    return { room, text, addresses: addresses.join(" ").toLowerCase() };
  }

  // apart from the query, so that a letter more costs nothing
  const rooms = computed(() => chat.sortedRooms.map(searchable));
  return computed(() => {
    const wanted = query().trim().toLowerCase();
    if (!wanted) return [];
    return rooms.value
      .filter(
        ({ text, addresses }) => text.includes(wanted) || (wanted.length >= ADDRESS_FROM && addresses.includes(wanted)),
      )
      .sort((a, b) => a.text.length - b.text.length)
      .map(({ room }) => room);
  });
}
