/**
 * Finds the messages of a room that hold a text, or were written by one person. What is stored is searched first, then what
 * the home server still has; the hit that is being read stays the current one, whatever is found besides.
 */
import { watchDebounced } from "@vueuse/core";
import { computed, onScopeDispose, ref, shallowRef, triggerRef, watch } from "vue";
import { localToMessages, readNewestFirst, useLiveQuery } from "#entities/chat/db/index";
import { searchText } from "#entities/chat/messages/index";
import { useChatStore } from "#entities/chat/store/index";
import type { LocalMessage } from "#entities/chat/types";
import { fold } from "#shared/lib/text/format";

const PAUSE_MS = 250;
const MAX_LISTED = 50;

export interface Hit {
  localId: number;
  /** Stays the same when the server confirms the message. */
  id: string;
  senderId: string;
  timestamp: number;
  /** As searches compare it. */
  text: string;
}

const newestFirst = (a: Hit, b: Hit) => b.timestamp - a.timestamp || b.localId - a.localId;

/** Most come in order, so that there is nothing to sort. */
function join(list: Hit[], added: Hit[]): void {
  const isNext = !list.length || !added.length || newestFirst(list.at(-1)!, added[0]) < 0;
  list.push(...added);
  if (!isNext) list.sort(newestFirst);
}

export function useRoomSearch(roomId: string, show: (id: string) => void) {
  const chat = useChatStore();
  const { db } = chat.chatDbKitRef!;
  const ending = new AbortController();
  onScopeDispose(() => ending.abort());

  /** As typed, and as of the last pause. */
  const text = ref("");
  const query = ref("");
  const sender = ref<string>();
  const wanted = computed(() => fold(query.value.trim()));
  const isWanted = computed(() => !!wanted.value || !!sender.value);

  /** All messages read so far, and those of them that fit; both the newest first. */
  const known: Hit[] = [];
  const hits = shallowRef<Hit[]>([]);
  const current = shallowRef<Hit>();
  const isSearching = ref(false);
  const hasFailed = ref(false);
  /** The oldest time from which something was loaded. */
  const reached = ref(Infinity);

  const fits = (message: Hit) =>
    (!sender.value || message.senderId === sender.value) && (!wanted.value || message.text.includes(wanted.value));

  function toHits(rows: readonly LocalMessage[]): Hit[] {
    return localToMessages(rows).flatMap((message, i) => {
      if (message.deleted || message.decryptionStatus || message.type === "system") return [];
      const { senderId, timestamp } = message;
      const words = fold(searchText(message, chat.getLocalAlias));
      return [{ localId: rows[i].localId!, id: message._key!, senderId, timestamp, text: words }];
    });
  }

  function go(hit: Hit): void {
    current.value = hit;
    show(hit.id);
  }

  function take(rows: readonly LocalMessage[]): void {
    const added = toHits(rows).sort(newestFirst);
    join(known, added);
    const found = isWanted.value ? added.filter(fits) : [];
    if (!found.length) return;
    join(hits.value, found);
    triggerRef(hits);
    if (!current.value) go(hits.value[0]);
  }

  function search(): void {
    hits.value = isWanted.value ? known.filter(fits) : [];
  }

  /** What is stored from the first search on: it has just arrived, or was loaded. */
  let newestRead: number | undefined;
  const isStarted = ref(false);
  const readAdded = () => db.messages.where(":id").above(newestRead!).toArray();
  function takeAdded(rows: readonly LocalMessage[]): void {
    const added = rows.filter(({ localId }) => localId! > newestRead!);
    if (!added.length) return;
    newestRead = added.at(-1)!.localId!;
    const here = added.filter((row) => row.roomId === roomId);
    reached.value = Math.min(reached.value, ...here.map(({ timestamp }) => timestamp));
    take(here);
  }
  const { data: arrived } = useLiveQuery<LocalMessage[]>(() => (isStarted.value ? readAdded() : []), [isStarted], []);
  watch(arrived, takeAdded, { flush: "sync" });

  let isStoredRead = false;
  async function readStored(): Promise<void> {
    const newest = (newestRead ??= Number((await db.messages.toCollection().lastKey()) ?? 0));
    isStarted.value = true;
    for await (const rows of readNewestFirst(db, roomId, chat.storedRoomMap.get(roomId)?.clearedAtTs)) {
      if (ending.signal.aborted) return;
      take(rows.filter(({ localId }) => localId! <= newest));
    }
    isStoredRead = true;
  }

  async function start(): Promise<void> {
    isSearching.value = true;
    hasFailed.value = false;
    try {
      if (!isStoredRead) await readStored();
      await chat.loadAllMessages(roomId, ending.signal);
      if (!ending.signal.aborted) takeAdded(await readAdded());
    } catch (error) {
      if (ending.signal.aborted) return;
      console.warn("[search] history not loaded:", roomId, error);
      hasFailed.value = true;
    }
    isSearching.value = false;
  }

  watchDebounced(text, (typed) => (query.value = typed), { debounce: PAUSE_MS });
  watch([wanted, sender], () => {
    current.value = undefined;
    search();
    if (hits.value.length) go(hits.value[0]);
    if (isWanted.value && !isStarted.value && !isSearching.value) void start();
  });

  /** The first hits as they are now: messages are edited and deleted meanwhile. */
  const listedIds = computed(() => hits.value.slice(0, MAX_LISTED).map(({ localId }) => localId));
  const { data: listed } = useLiveQuery<LocalMessage[]>(
    async () => (await db.messages.bulkGet(listedIds.value)).filter((row) => row !== undefined),
    [() => listedIds.value.join()],
    [],
  );
  watch(listed, (rows) => {
    const fitting = new Set(
      toHits(rows)
        .filter(fits)
        .map(({ localId }) => localId),
    );
    const gone = new Set(rows.map(({ localId }) => localId!).filter((id) => !fitting.has(id)));
    if (hits.value.some(({ localId }) => gone.has(localId)))
      hits.value = hits.value.filter(({ localId }) => !gone.has(localId));
  });

  function step(by: number): void {
    const { length } = hits.value;
    if (length) go(hits.value[(hits.value.indexOf(current.value!) + by + length) % length]);
  }

  return {
    text,
    query,
    sender,
    isWanted,
    hits,
    listed: computed(() => (isWanted.value ? localToMessages(listed.value) : [])),
    /** Counted from the oldest hit, which is 1; 0 when the current one is gone. */
    position: computed(() => (hits.value.length - hits.value.indexOf(current.value!)) % (hits.value.length + 1)),
    isSearching,
    hasFailed,
    reached,
    retry: start,
    goToOlder: () => step(1),
    goToNewer: () => step(-1),
    goTo: (id: string) => go(hits.value.find((hit) => hit.id === id)!),
    chooseSender(address?: string) {
      sender.value = address;
      query.value = text.value;
    },
  };
}
