/**
 * Finds the files and links of a room by paging back through its history for as long as the open tab needs more. All tabs share
 * the pages. Results follow the database, and new messages are added.
 */
import { computed, onScopeDispose, reactive, shallowReactive, shallowRef, watch, type Ref } from "vue";
import { localToMessages, useLiveQuery } from "#entities/chat/db/index";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayMessage, LocalMessage } from "#entities/chat/types";
import { TABS, tabOf, type GalleryTab } from "./tabs";

const STEP = 30;
const MAX_ARRIVED = 1000;

export function useContents(roomId: string, tab: Readonly<Ref<GalleryTab>>) {
  const chat = useChatStore();
  const walk = reactive({ isRunning: false, isAtBeginning: false, hasFailed: false });
  /** Database ids. Only the messages of the open tab are read: a search for a rare file may pass thousands of links. */
  const found = shallowReactive<Record<GalleryTab, readonly number[]>>({ media: [], files: [], links: [], voice: [] });
  const counts = { media: 0, files: 0, links: 0, voice: 0 };
  const wanted = { ...counts };
  let before: number | undefined;
  /** Messages after this time have arrived since the first page was read. */
  const start = shallowRef<number>();
  let isOver = false;
  onScopeDispose(() => (isOver = true));

  function take(rows: LocalMessage[]): void {
    start.value ??= rows.at(-1)?.timestamp;
    const tabs = localToMessages(rows).map(tabOf);
    for (const name of TABS) {
      const ids = rows.filter((_, i) => tabs[i] === name).map(({ localId }) => localId!);
      counts[name] += ids.length;
      if (ids.length) found[name] = [...found[name], ...ids];
    }
  }

  async function goBack(): Promise<void> {
    if (walk.isRunning) return;
    Object.assign(walk, { isRunning: true, hasFailed: false });
    try {
      while (!isOver && !walk.isAtBeginning && counts[tab.value] < wanted[tab.value]) {
        const page = await chat.readOlderMessages(roomId, before);
        if (page) take(page.rows);
        else {
          walk.isAtBeginning = true;
          start.value ??= 0;
        }
        before = page?.before;
      }
    } catch (error) {
      console.warn("[gallery] history not loaded:", roomId, error);
      walk.hasFailed = true;
    }
    walk.isRunning = false;
  }

  /** The items of the open tab. */
  function loadMore(): void {
    wanted[tab.value] = counts[tab.value] + STEP;
    void goBack();
  }
  watch(tab, () => counts[tab.value] < STEP && loadMore(), { immediate: true });

  const { data } = useLiveQuery<{ on?: GalleryTab; rows: LocalMessage[] }>(
    async () => {
      const on = tab.value;
      const kit = chat.chatDbKitRef;
      if (!kit || start.value === undefined) return { on, rows: [] };
      const [known, arrived] = await Promise.all([
        kit.db.messages.bulkGet([...found[on]]),
        kit.messages.getMessagesBetween(roomId, start.value, Infinity, MAX_ARRIVED),
      ]);
      const rows = [...arrived.toReversed(), ...known].filter((row) => row !== undefined);
      return { on, rows: [...new Map(rows.map((row) => [row.localId, row])).values()] };
    },
    [() => found[tab.value], start],
    { rows: [] },
  );

  /** The newest first. */
  const contents = computed(() => {
    const all: Record<GalleryTab, DisplayMessage[]> = { media: [], files: [], links: [], voice: [] };
    for (const message of localToMessages(data.value.rows)) {
      const on = tabOf(message);
      if (on) all[on].push(message);
    }
    for (const name of TABS) all[name].sort((a, b) => b.timestamp - a.timestamp);
    return all;
  });
  const isEmpty = computed(
    () => walk.isAtBeginning && data.value.on === tab.value && !contents.value[tab.value].length,
  );
  return { contents, isEmpty, walk, loadMore };
}
