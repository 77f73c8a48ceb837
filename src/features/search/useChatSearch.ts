/** Finds conversations by their title and by the people in them, under any name that they are known by here. */
import { computed, type ComputedRef } from "vue";
import { useUserStore } from "#entities/platform/profiles/index";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayRoom } from "#entities/chat/types";
import { othersIn, roomTitle } from "#features/rooms/index";
import { fold } from "#shared/lib/text/format";

/** Any few letters are in some address. */
const ADDRESS_FROM = 5;

/** The closer to the whole text of a room the query comes, the further up the room stands. */
export function useChatSearch(query: () => string) {
  const chat = useChatStore();
  const people = useUserStore();

  function searchable(room: DisplayRoom) {
    const addresses = othersIn(room);
    const names = addresses.flatMap((address) => [chat.getLocalAlias(address), people.getUser(address)?.name]);
    const text = fold([roomTitle(room), ...names].filter(Boolean).join(" "));
    return { room, text, addresses: addresses.join(" ").toLowerCase() };
  }

  /** Kept for each room, so that neither a letter more nor news in another room puts the names together again. */
  const texts = new WeakMap<DisplayRoom, ComputedRef<ReturnType<typeof searchable>>>();
  function textOf(room: DisplayRoom) {
    const text = texts.get(room) ?? computed(() => searchable(room));
    texts.set(room, text);
    return text.value;
  }
  const found = computed<{ wanted: string; rooms: DisplayRoom[] }>((before) => {
    const wanted = fold(query().trim());
    if (!wanted) return { wanted, rooms: [] };
    // what names that are still loading add comes behind the rest: it must not move what somebody is about to press
    const shown = before?.wanted === wanted ? before.rooms : [];
    const places = new Map(shown.map(({ id }, place) => [id, place - shown.length]));
    const rank = ({ room, text }: ReturnType<typeof searchable>) => places.get(room.id) ?? text.length;
    const rooms = chat.sortedRooms
      .map(textOf)
      .filter(
        ({ text, addresses }) => text.includes(wanted) || (wanted.length >= ADDRESS_FROM && addresses.includes(wanted)),
      )
      .sort((a, b) => rank(a) - rank(b))
      .map(({ room }) => room);
    return { wanted, rooms };
  });
  return computed(() => found.value.rooms);
}
