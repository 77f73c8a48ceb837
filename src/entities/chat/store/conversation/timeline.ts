/**
 * The messages on screen: a range of the open room's stored history. It ends with the newest message, or lies further back
 * where the user has scrolled or jumped to. Its bounds are times, so that new messages don't move it.
 */
import { computed, reactive, ref, shallowRef, watch } from "vue";
import { localToMessages, oneRecordPerCall, useLiveQuery } from "#entities/chat/db/index";
import type { ChatDbKit } from "#entities/chat/kit/index";
import type { DisplayMessage } from "#entities/chat/types";
import { isEqual } from "#shared/lib/isEqual";
import { sleep } from "#shared/lib/async/timeout";
import { resolveReplyQuotes } from "../events/replyQuotes";
import { roomOf } from "../rooms/roomMirror";
import type { ChatState } from "../state";
import { clearedAtOf } from "./clearedHistory";
import { loadAround, loadNewer, loadOlder } from "./historyPages";
import { MAX_SHOWN, NOTHING_SHOWN, readRange, type ShownRange } from "./shownRange";
import { useUnstoredMessages } from "./unstoredMessages";

/** How many messages `loadOlder` and `loadNewer` add to the screen. */
const STEP = 20;
/** How many messages a jump shows before its target, and after it. */
const AROUND = 25;
const SERVER_PAGE = 50;
/** How long the user waits for the server before stored messages are shown among which a few may be missing. */
const GRACE_MS = 500;

/** Keeps the objects of unchanged messages, so that only the others are rendered again. */
function reuseUnchanged(messages: DisplayMessage[], previous: DisplayMessage[] = []): DisplayMessage[] {
  const previousById = new Map(previous.map((message) => [message.id, message]));
  const reused = messages.map((message) => {
    const earlier = previousById.get(message.id);
    return earlier && isEqual(earlier, message) ? earlier : message;
  });
  return reused.length === previous.length && reused.every((message, i) => message === previous[i]) ? previous : reused;
}

/** By the server's id, or the one that this device gave it. */
const findRow = async ({ messages }: ChatDbKit, id: string) =>
  (await messages.getByEventId(id)) ?? (await messages.getByClientId(id));

/** A stored message with the time range around it that has no gap. */
async function findMessage(state: ChatState, kit: ChatDbKit, roomId: string, id: string, maySpanGaps = false) {
  const row = await findRow(kit, id);
  if (row?.roomId !== roomId || row.timestamp <= clearedAtOf(state, roomId)) return undefined;
  const range = await kit.history.rangeAround(roomId, row.timestamp, maySpanGaps);
  return row.timestamp > range.after ? { row, ...range } : undefined;
}

export function createTimeline(state: ChatState) {
  const range = shallowRef<ShownRange>();
  const openRoom = (roomId: string | null) => void (range.value = roomId ? { roomId, to: Infinity } : undefined);
  watch(state.activeRoomId, openRoom, { immediate: true, flush: "sync" });

  const unstored = useUnstoredMessages(state);
  const { data } = useLiveQuery(
    async () => {
      const stored = unstored.findStored();
      return { ...(await readRange(state, range.value)), stored };
    },
    [range, state.chatDbKitRef],
    { ...NOTHING_SHOWN, stored: [] },
  );
  watch(data, ({ stored }) => unstored.forget(stored), { flush: "sync" });
  /** Right after a change of rooms, the last result of the query still belongs to the previous one. */
  const shown = computed(() => (data.value.range?.roomId === range.value?.roomId ? data.value : NOTHING_SHOWN));
  /**
   * Up to when others have read the user's messages. Computed by itself: any change of the room list would have all
   * messages built again.
   */
  const readUntil = computed(() => roomOf(state, state.activeRoomId.value ?? "")?.lastReadOutboundTs ?? 0);
  const messages = computed<DisplayMessage[]>((previous) => {
    const { range: shownRange, rows, ownOutside } = shown.value;
    const isLive = shownRange?.to === Infinity;
    const all = isLive ? unstored.addTo([...rows, ...ownOutside], shownRange.roomId) : rows;
    return reuseUnchanged(
      localToMessages(oneRecordPerCall(all), readUntil.value, state.accountAddress.value),
      previous,
    );
  });

  /** Ids of quoted messages that were requested from the server since the room was opened, or the connection restored. */
  let requestedQuotes = new Set<string>();
  const isConnected = computed(() => state.syncState.value === "SYNCING");
  watch([state.activeRoomId, isConnected], () => {
    if (isConnected.value) requestedQuotes = new Set();
  });
  watch([() => shown.value.rows, isConnected], ([rows]) =>
    resolveReplyQuotes(state, rows, requestedQuotes).catch((error: unknown) =>
      console.warn("[chat-store] quotes not completed:", error),
    ),
  );

  /** Resolves when the range is on screen, or another one that was set since. */
  const show = (wanted: ShownRange) =>
    new Promise<void>((resolve) => {
      range.value = wanted;
      const stop = watch([data, range], () => {
        if (data.value.range !== range.value) return;
        stop();
        resolve();
      });
    });

  /**
   * Shows more messages. `extend` looks for them in the database and returns the range with them; `load` gets more from the
   * server. Stored messages with a few missing between them are shown after `GRACE_MS`, and the missing ones added later.
   */
  async function showMore(
    extend: (current: ShownRange & { from: number }, maySpanGaps?: boolean) => Promise<ShownRange | undefined>,
    load: (from: number) => Promise<boolean>,
  ): Promise<void> {
    const roomId = range.value?.roomId;
    const grace = sleep(GRACE_MS);
    while (roomId && range.value?.roomId === roomId) {
      const current = range.value;
      const { from } = current;
      const extended = from === undefined ? undefined : await extend({ ...current, from });
      if (current !== range.value) continue;
      if (extended) return await show(extended);
      const loading = load(from ?? Infinity).catch((error: unknown) => {
        console.warn("[chat-store] history not loaded:", roomId, error);
        return false;
      });
      const nearlyComplete = from === undefined ? undefined : await extend({ ...current, from }, true);
      const isLoaded = await (nearlyComplete ? Promise.race([loading, grace]) : loading);
      if (current !== range.value) continue;
      if (!isLoaded && nearlyComplete) return await show(nearlyComplete);
      // reads the range again: it includes what was loaded, or shows that there is nothing more
      if (!isLoaded || from === undefined) return await show({ ...current });
    }
  }

  /** The server may have lost the missing messages, so the views don't wait for them. */
  const isHistoryLost = computed(() => state.conversation.lostHistoryRoomId.value === state.activeRoomId.value);

  const gapFills = ref(0);
  /** Loads the messages that may be missing between the newest one and the oldest one on screen. */
  async function fillShownGaps(kit: ChatDbKit, roomId: string): Promise<void> {
    const hasGap = async () => {
      const { roomId: shownId, from = Infinity, to } = range.value ?? {};
      return shownId === roomId && to === Infinity && (await kit.history.rangeAround(roomId)).after >= from;
    };
    while (await loadOlder(state, roomId, SERVER_PAGE, Infinity, hasGap));
  }

  async function showOlder(): Promise<void> {
    const kit = state.chatDbKitRef.value;
    const roomId = range.value?.roomId;
    if (!kit || !roomId) return;
    await showMore(
      async (current, maySpanGaps) => {
        const { after } = await kit.history.rangeAround(roomId, current.from, maySpanGaps);
        const rows = await kit.messages.getMessages(roomId, STEP, current.from, after);
        return rows.length ? { ...current, from: rows[0].timestamp } : undefined;
      },
      (time) => loadOlder(state, roomId, SERVER_PAGE, time),
    );
    gapFills.value++;
    fillShownGaps(kit, roomId)
      .catch(() => {}) // tried again when the user scrolls on
      .finally(() => gapFills.value--);
  }

  async function showNewer(): Promise<void> {
    const kit = state.chatDbKitRef.value;
    const roomId = range.value?.roomId;
    if (!kit || !roomId) return;
    const newestTime = () => shown.value.rows.at(-1)?.timestamp ?? 0;
    await showMore(
      async (current, maySpanGaps) => {
        const { upTo } = await kit.history.rangeAround(roomId, current.from, maySpanGaps);
        const rows = await kit.messages.getMessagesBetween(roomId, newestTime() + 1, upTo, STEP);
        const all = [...shown.value.rows, ...rows];
        const from = all.at(-MAX_SHOWN)?.timestamp ?? current.from;
        if (rows.length < STEP && upTo === Infinity) return { roomId, from, to: Infinity };
        return rows.length ? { roomId, from, to: rows.at(-1)!.timestamp } : undefined;
      },
      () => loadNewer(state, roomId, SERVER_PAGE, newestTime()),
    );
  }

  async function showNewest(): Promise<void> {
    const roomId = state.activeRoomId.value;
    if (roomId && (shown.value.hasNewer || data.value.range !== range.value)) await show({ roomId, to: Infinity });
  }

  /** Finds a message in the database, else at the server. Undefined if neither knows it; throws if the server can't be reached. */
  async function findOrLoad(kit: ChatDbKit, roomId: string, id: string) {
    const nearlyComplete = await findMessage(state, kit, roomId, id, true);
    const eventId = (await findRow(kit, id))?.eventId ?? id;
    const loading = loadAround(state, roomId, eventId);
    const settled = loading.catch(() => {}); // the error no longer matters after the grace period
    await (nearlyComplete ? Promise.race([settled, sleep(GRACE_MS)]) : loading);
    return (await findMessage(state, kit, roomId, id)) ?? nearlyComplete;
  }

  /** Shows the message with those around it, unless `isWanted` is false once they are loaded. */
  async function showAround(id: string, isWanted = () => true): Promise<"shown" | "unknown" | "unreachable"> {
    const kit = state.chatDbKitRef.value;
    const roomId = state.activeRoomId.value;
    if (!kit || !roomId) return "unknown";
    let found = await findMessage(state, kit, roomId, id);
    try {
      found ??= await findOrLoad(kit, roomId, id);
    } catch (error) {
      console.warn("[chat-store] message not loaded:", id, error);
      return "unreachable";
    }
    if (!found) return "unknown";
    const { timestamp } = found.row;
    const [before, after] = await Promise.all([
      kit.messages.getMessages(roomId, AROUND, timestamp, found.after),
      kit.messages.getMessagesBetween(roomId, timestamp + 1, found.upTo, AROUND),
    ]);
    if (roomId !== state.activeRoomId.value || !isWanted()) return "unknown";
    const isAtEnd = after.length < AROUND && found.upTo === Infinity;
    await show({
      roomId,
      from: before[0]?.timestamp ?? timestamp,
      to: isAtEnd ? Infinity : (after.at(-1)?.timestamp ?? timestamp),
    });
    return "shown";
  }

  return reactive({
    messages,
    /** Whether the room's stored messages have been read, even if there are none. */
    isReady: computed(() => !!shown.value.range),
    hasOlder: computed(() => shown.value.hasOlder),
    hasNewer: computed(() => shown.value.hasNewer),
    /** No message is missing between the last read one and this time. */
    completeUntil: computed(() => (isHistoryLost.value ? Infinity : shown.value.completeUntil)),
    /** Whether messages are being loaded that may be missing between those on screen. */
    isCompleting: computed(() => gapFills.value > 0),
    /** Whether the range is to include new messages, though a gap may separate it from them. */
    isOpenEnded: computed(() => range.value?.to === Infinity),
    /** Resolves when older messages are on screen, or can't be loaded now. */
    loadOlder: showOlder,
    loadNewer: showNewer,
    showNewest,
    showAround,
  });
}

export type Timeline = ReturnType<typeof createTimeline>;
