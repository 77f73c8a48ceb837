/**
 * Searches the messages of a room by text or sender: first the stored ones, then older ones that are loaded from the home
 * server. Further results don't change the current one.
 */
import { watchDebounced } from "@vueuse/core";
import { computed, onScopeDispose, ref, shallowRef, triggerRef, watch } from "vue";
import { localToMessages, readNewestFirst, useLiveQuery } from "#entities/chat/db/index";
import { searchText } from "#entities/chat/messages/index";
import { useChatStore } from "#entities/chat/store/index";
import type { LocalMessage } from "#entities/chat/types";
import { fold } from "#shared/lib/text/format";

const TYPING_PAUSE_MS = 250;
const MAX_LISTED = 50;

interface SearchedMessage {
  localId: number;
  /** Stays the same when the server confirms the message. */
  id: string;
  senderId: string;
  timestamp: number;
  /** Normalized for comparing. */
  text: string;
}

const newestFirst = (a: SearchedMessage, b: SearchedMessage) => b.timestamp - a.timestamp || b.localId - a.localId;

/** Both lists are sorted. Usually all added messages are older than those in the list, so it isn't sorted again. */
function addSorted(list: SearchedMessage[], added: SearchedMessage[]): void {
  const areOlder = !list.length || !added.length || newestFirst(list.at(-1)!, added[0]) < 0;
  list.push(...added);
  if (!areOlder) list.sort(newestFirst);
}

export function useRoomSearch(roomId: string, show: (id: string) => void) {
  const chat = useChatStore();
  const { db } = chat.chatDbKitRef!;
  const closing = new AbortController();
  onScopeDispose(() => closing.abort());

  /** The typed text, and the debounced text that is searched. */
  const text = ref("");
  const query = ref("");
  const sender = ref<string>();
  const searchedText = computed(() => fold(query.value.trim()));
  const isActive = computed(() => !!searchedText.value || !!sender.value);

  /** All messages read so far, and the matching ones, both newest first. */
  const allMessages: SearchedMessage[] = [];
  const hits = shallowRef<SearchedMessage[]>([]);
  const current = shallowRef<SearchedMessage>();
  const isSearching = ref(false);
  const hasFailed = ref(false);
  /** Time of the oldest loaded message. */
  const reached = ref(Infinity);

  const isMatch = (message: SearchedMessage) =>
    (!sender.value || message.senderId === sender.value) &&
    (!searchedText.value || message.text.includes(searchedText.value));

  function readRows(rows: readonly LocalMessage[]): SearchedMessage[] {
    return localToMessages(rows).flatMap((message, i) => {
      if (message.deleted || message.decryptionStatus || message.type === "system") return [];
      const { senderId, timestamp } = message;
      const words = fold(searchText(message, chat.getLocalAlias));
      return [{ localId: rows[i].localId!, id: message._key!, senderId, timestamp, text: words }];
    });
  }

  function showHit(hit: SearchedMessage): void {
    current.value = hit;
    show(hit.id);
  }

  function addRows(rows: readonly LocalMessage[]): void {
    const added = readRows(rows).sort(newestFirst);
    addSorted(allMessages, added);
    const found = isActive.value ? added.filter(isMatch) : [];
    if (!found.length) return;
    addSorted(hits.value, found);
    triggerRef(hits);
    if (!current.value) showHit(hits.value[0]);
  }

  function search(): void {
    hits.value = isActive.value ? allMessages.filter(isMatch) : [];
  }

  /** Id of the last row that was loaded. Rows after it were stored since the search began. */
  let lastLoadedId: number | undefined;
  const isStarted = ref(false);
  const readAdded = () => db.messages.where(":id").above(lastLoadedId!).toArray();
  function addNewRows(rows: readonly LocalMessage[]): void {
    const added = rows.filter(({ localId }) => localId! > lastLoadedId!);
    if (!added.length) return;
    lastLoadedId = added.at(-1)!.localId!;
    const inRoom = added.filter((row) => row.roomId === roomId);
    reached.value = Math.min(reached.value, ...inRoom.map(({ timestamp }) => timestamp));
    addRows(inRoom);
  }
  const { data: arrived } = useLiveQuery<LocalMessage[]>(() => (isStarted.value ? readAdded() : []), [isStarted], []);
  watch(arrived, addNewRows, { flush: "sync" });

  let isStoredRead = false;
  async function readStored(): Promise<void> {
    const newest = (lastLoadedId ??= Number((await db.messages.toCollection().lastKey()) ?? 0));
    isStarted.value = true;
    for await (const rows of readNewestFirst(db, roomId, chat.storedRoomMap.get(roomId)?.clearedAtTs)) {
      if (closing.signal.aborted) return;
      addRows(rows.filter(({ localId }) => localId! <= newest));
    }
    isStoredRead = true;
  }

  async function start(): Promise<void> {
    isSearching.value = true;
    hasFailed.value = false;
    try {
      if (!isStoredRead) await readStored();
      await chat.loadAllMessages(roomId, closing.signal);
      if (!closing.signal.aborted) addNewRows(await readAdded());
    } catch (error) {
      if (closing.signal.aborted) return;
      console.warn("[search] history not loaded:", roomId, error);
      hasFailed.value = true;
    }
    isSearching.value = false;
  }

  watchDebounced(text, (typed) => (query.value = typed), { debounce: TYPING_PAUSE_MS });
  watch([searchedText, sender], () => {
    current.value = undefined;
    search();
    if (hits.value.length) showHit(hits.value[0]);
    if (isActive.value && !isStarted.value && !isSearching.value) void start();
  });

  /** Current versions of the first hits, which may have been edited or deleted. */
  const listedIds = computed(() => hits.value.slice(0, MAX_LISTED).map(({ localId }) => localId));
  const { data: listed } = useLiveQuery<LocalMessage[]>(
    async () => (await db.messages.bulkGet(listedIds.value)).filter((row) => row !== undefined),
    [() => listedIds.value.join()],
    [],
  );
  watch(listed, (rows) => {
    const matching = new Set(
      readRows(rows)
        .filter(isMatch)
        .map(({ localId }) => localId),
    );
    const noLongerMatching = new Set(rows.map(({ localId }) => localId!).filter((id) => !matching.has(id)));
    if (hits.value.some(({ localId }) => noLongerMatching.has(localId)))
      hits.value = hits.value.filter(({ localId }) => !noLongerMatching.has(localId));
  });

  function step(by: number): void {
    const { length } = hits.value;
    if (length) showHit(hits.value[(hits.value.indexOf(current.value!) + by + length) % length]);
  }

  return {
    text,
    query,
    sender,
    isActive,
    hits,
    listed: computed(() => (isActive.value ? localToMessages(listed.value) : [])),
    /** Counted from the oldest hit, which is 1. It is 0 if the current one was deleted. */
    position: computed(() => {
      const index = hits.value.indexOf(current.value!);
      return index < 0 ? 0 : hits.value.length - index;
    }),
    isSearching,
    hasFailed,
    reached,
    retry: start,
    goToOlder: () => step(1),
    goToNewer: () => step(-1),
    goTo: (id: string) => showHit(hits.value.find((hit) => hit.id === id)!),
    chooseSender(address?: string) {
      sender.value = address;
      query.value = text.value;
    },
  };
}
