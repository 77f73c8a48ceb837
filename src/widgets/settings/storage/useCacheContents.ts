import { computed } from "vue";
import { useLiveQuery } from "#entities/chat/db/index";
import { getMediaCache } from "#entities/chat/media/index";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayRoom } from "#entities/chat/types";
import { roomTitle } from "#features/rooms/index";
import { useTranslator } from "#shared/i18n/index";

/** The contents of the account's media cache. Reactive. */
export function useCacheContents() {
  const chat = useChatStore();
  const { t } = useTranslator();
  const { data } = useLiveQuery(
    async () => getMediaCache()?.snapshot(),
    () => chat.chatDbKitRef,
    undefined,
  );

  const rooms = computed(() => data.value?.byRoom ?? []);
  const files = computed(() => data.value?.byCategory ?? { media: [], file: [], voice: [] });
  const sizes = computed(() => {
    const all = { media: 0, file: 0, voice: 0 };
    for (const { byCategory } of rooms.value)
      for (const category of ["media", "file", "voice"] as const) all[category] += byCategory[category];
    return all;
  });

  const known = computed(() => new Map(chat.sortedRooms.map((room) => [room.id, room])));
  const roomOf = (roomId: string): DisplayRoom | undefined => known.value.get(roomId);
  const nameOf = (roomId: string): string => {
    const room = roomOf(roomId);
    return (room && roomTitle(room)) || t("storage.unknownChat");
  };

  return { rooms, files, sizes, roomOf, nameOf };
}
