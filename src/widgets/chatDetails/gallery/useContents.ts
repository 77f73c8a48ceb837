/**
 * Finds the files and links of a room by paging back through its history for as long as the open tab needs more. All tabs share
 * the pages. Results follow the database, and new messages are added.
 */
import { computed, onScopeDispose, reactive, shallowReactive, shallowRef, watch, type Ref } from "vue";
import { localToMessages, useLiveQuery } from "#entities/chat/db/index";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayMessage, LocalMessage } from "#entities/chat/types";
import { TABS, tabOf, type GalleryTab } from "./tabs";

const BATCH_SIZE = 30;
const MAX_NEW_MESSAGES = 1000;

export function useContents(roomId: string, tab: Readonly<Ref<GalleryTab>>) {
  const chat = useChatStore();
  const paging = reactive({ isRunning: false, isAtBeginning: false, hasFailed: false });
  /** Database ids of the messages. Only those of the open tab are read, since another tab may have thousands. */
  const found = shallowReactive<Record<GalleryTab, readonly number[]>>({ media: [], files: [], links: [], voice: [] });
  /** How many messages to search for. */
  const wanted = { media: 0, files: 0, links: 0, voice: 0 };
  let before: number | undefined;
  /** The time of the newest message on the first page. Later messages have arrived since; the live query adds them. */
  const newestLoaded = shallowRef<number>();
  let isDisposed = false;
  onScopeDispose(() => (isDisposed = true));

  function addRows(rows: LocalMessage[]): void {
    newestLoaded.value ??= rows.at(-1)?.timestamp;
    const tabs = localToMessages(rows).map(tabOf);
    for (const name of TABS) {
      const ids = rows.filter((_, i) => tabs[i] === name).map(({ localId }) => localId!);
      if (ids.length) found[name] = [...found[name], ...ids];
    }
  }

  async function loadPages(): Promise<void> {
    if (paging.isRunning) return;
    Object.assign(paging, { isRunning: true, hasFailed: false });
    try {
      while (!isDisposed && !paging.isAtBeginning && found[tab.value].length < wanted[tab.value]) {
        const page = await chat.readOlderMessages(roomId, before);
        if (page) addRows(page.rows);
        else {
          paging.isAtBeginning = true;
          newestLoaded.value ??= 0;
        }
        before = page?.before;
      }
    } catch (error) {
      console.warn("[gallery] history not loaded:", roomId, error);
      paging.hasFailed = true;
    }
    paging.isRunning = false;
  }

  /** The items of the open tab. */
  function loadMore(): void {
    wanted[tab.value] = found[tab.value].length + BATCH_SIZE;
    void loadPages();
  }
  watch(tab, () => found[tab.value].length < BATCH_SIZE && loadMore(), { immediate: true });

  const { data } = useLiveQuery<{ tab?: GalleryTab; rows: LocalMessage[] }>(
    async () => {
      const openTab = tab.value;
      const kit = chat.chatDbKitRef;
      if (!kit || newestLoaded.value === undefined) return { tab: openTab, rows: [] };
      const [known, arrived] = await Promise.all([
        kit.db.messages.bulkGet([...found[openTab]]),
        kit.messages.getMessagesBetween(roomId, newestLoaded.value, Infinity, MAX_NEW_MESSAGES),
      ]);
      const rows = [...arrived.toReversed(), ...known].filter((row) => row !== undefined);
      return { tab: openTab, rows: [...new Map(rows.map((row) => [row.localId, row])).values()] };
    },
    [() => found[tab.value], newestLoaded],
    { rows: [] },
  );

  /** The newest first. */
  const contents = computed(() => {
    const all: Record<GalleryTab, DisplayMessage[]> = { media: [], files: [], links: [], voice: [] };
    for (const message of localToMessages(data.value.rows)) {
      const name = tabOf(message);
      if (name) all[name].push(message);
    }
    for (const name of TABS) all[name].sort((a, b) => b.timestamp - a.timestamp);
    return all;
  });
  const isEmpty = computed(
    () => paging.isAtBeginning && data.value.tab === tab.value && !contents.value[tab.value].length,
  );
  return { contents, isEmpty, paging, loadMore };
}
