/** Loads what the visible rows need: names, pictures and the last messages. */
import { onScopeDispose, watch, type Ref } from "vue";
import { useDebounceFn } from "@vueuse/core";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayRoom } from "#entities/chat/types";
import type { Channel } from "#entities/platform/channels/index";
import { useUserStore } from "#entities/platform/profiles/index";
import { roomTitle, stopWaitingForTitles } from "#features/rooms/index";
import { Timers } from "#shared/lib/async/timers";

const TITLE_RETRIES = 3;

/** The number of the newest request, from any list. It replaces the previous ones. */
let generation = 0;

type Load = (roomIds: string[], priority: "high", generation: number) => void;

/** The returned function must be called after scrolling. Changes of the list are watched. */
export function useRoomsInView(
  rows: Readonly<Ref<(DisplayRoom | Channel)[]>>,
  scroller: Readonly<Ref<HTMLElement | null>>,
  alsoLoad?: Load,
) {
  const chat = useChatStore();
  const people = useUserStore();
  const timers = new Timers();

  function roomsInView(margin: number): DisplayRoom[] {
    if (!scroller.value) return [];
    const { scrollTop, scrollHeight, clientHeight } = scroller.value;
    const rowHeight = scrollHeight / rows.value.length; // rows are higher with a larger font
    const first = Math.floor(scrollTop / rowHeight) - margin;
    const end = Math.ceil((scrollTop + clientHeight) / rowHeight) + margin;
    return rows.value.slice(Math.max(0, first), end).filter((row) => "id" in row);
  }

  const idsOf = (rooms: DisplayRoom[]) => rooms.map(({ id }) => id);

  /** The people in the newest message, who may not be members. */
  function loadMentioned(rooms: DisplayRoom[]): void {
    const mentioned = rooms.flatMap(({ lastMessage }) => [
      lastMessage?.systemMeta?.senderAddr,
      lastMessage?.systemMeta?.targetAddr,
    ]);
    const unknown = mentioned.filter((address) => !!address && !people.getUser(address));
    if (unknown.length) people.enqueueProfiles(unknown as string[]);
  }

  function loadTitles(attempt = 0): void {
    const untitled = idsOf(roomsInView(2).filter((room) => !roomTitle(room)));
    if (!untitled.length) return;
    if (attempt > TITLE_RETRIES) return stopWaitingForTitles(untitled);
    if (attempt) chat.clearProfileCache(untitled);
    void chat.loadMembersForRooms(untitled);
    timers.start("titles", 3000 * 2 ** attempt, () => loadTitles(attempt + 1));
  }

  const load = useDebounceFn(() => {
    const inView = roomsInView(1);
    if (!inView.length) return;
    chat.loadProfilesForRoomIds(idsOf(inView));
    loadMentioned(inView);
    if (!timers.isRunning("titles")) loadTitles();
    alsoLoad?.(idsOf(inView), "high", ++generation);
  }, 150);

  watch(rows, load, { immediate: true });
  onScopeDispose(() => timers.clearAll());
  return load;
}
