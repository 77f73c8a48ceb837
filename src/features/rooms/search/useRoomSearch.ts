/** Finds conversations by their title and by the people in them, under any name that they are known by here. */
import { computed } from "vue";
import { useUserStore } from "#entities/platform/profiles/index";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayRoom } from "#entities/chat/types";
import { hexDecodeName } from "#shared/lib/hexName";
import { peerOf, roomTitle } from "../roomTitle";

/** The closer to the whole text of a room the query comes, the further up the room stands. */
export function useRoomSearch(query: () => string) {
  const chat = useChatStore();
  const people = useUserStore();

  function textOf(room: DisplayRoom): string {
    const addresses = new Set([peerOf(room) ?? "", ...room.members.map(hexDecodeName)]);
    const names = [...addresses].flatMap((address) => [
      chat.getLocalAlias(address) ?? "",
      people.getUser(address)?.name || address,
    ]);
    return [roomTitle(room), ...names].filter(Boolean).join(" ").toLowerCase();
  }

  // apart from the query, so that a letter more costs nothing
  const texts = computed(() => chat.sortedRooms.map((room) => ({ room, text: textOf(room) })));
  return computed(() => {
    const wanted = query().trim().toLowerCase();
    if (!wanted) return [];
    return texts.value
      .filter(({ text }) => text.includes(wanted))
      .sort((a, b) => a.text.length - b.text.length)
      .map(({ room }) => room);
  });
}
