/** Finds conversations by their title and by the people in them, under any name that they are known by here. */
import { computed, type ComputedRef } from "vue";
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

  /** Kept for each room, so that neither a letter more nor news in another room puts the names together again. */
  const texts = new WeakMap<DisplayRoom, ComputedRef<ReturnType<typeof searchable>>>();
  function textOf(room: DisplayRoom) {
    const text = texts.get(room) ?? computed(() => searchable(room));
    texts.set(room, text);
    return text.value;
  }
  return computed(() => {
    const wanted = query().trim().toLowerCase();
    if (!wanted) return [];
    return chat.sortedRooms
      .map(textOf)
      .filter(
        ({ text, addresses }) => text.includes(wanted) || (wanted.length >= ADDRESS_FROM && addresses.includes(wanted)),
      )
      .sort((a, b) => a.text.length - b.text.length)
      .map(({ room }) => room);
  });
}
