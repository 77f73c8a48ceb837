/** Finds conversations by their title and by the people in them, under any name that they are known by here. */
import { useUserStore } from "#entities/platform/profiles/index";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayRoom } from "#entities/chat/types";
import { hexDecodeName } from "#shared/lib/hexName";
import { peerOf, roomTitle } from "../roomTitle";

/** The closer to the whole text of a room the query comes, the further up the room stands. */
export function searchRooms(query: string): DisplayRoom[] {
  const wanted = query.trim().toLowerCase();
  if (!wanted) return [];
  return useChatStore()
    .sortedRooms.map((room) => ({ room, text: textOf(room) }))
    .filter(({ text }) => text.includes(wanted))
    .sort((a, b) => a.text.length - b.text.length)
    .map(({ room }) => room);
}

function textOf(room: DisplayRoom): string {
  const chat = useChatStore();
  const people = useUserStore();
  const addresses = new Set([peerOf(room) ?? "", ...room.members.map(hexDecodeName)]);
  const names = [...addresses].flatMap((address) => [
    chat.getLocalAlias(address) ?? "",
    people.getUser(address)?.name || address,
  ]);
  return [roomTitle(room), ...names].filter(Boolean).join(" ").toLowerCase();
}
