/**
 * The messages on screen: a stretch of the open room's stored history in which nothing is missing. It goes on with what
 * arrives, or lies further back where somebody scrolled or jumped to. Its bounds are times, so what is being read stays,
 * whatever arrives.
 */
import { computed, reactive, ref, shallowRef, watch } from "vue";
import { localToMessages, oneRecordPerCall, useLiveQuery } from "#entities/chat/db/index";
import type { ChatDbKit } from "#entities/chat/kit/index";
import type { DisplayMessage, LocalMessage } from "#entities/chat/types";
import { isEqual } from "#shared/lib/isEqual";
import { sleep } from "#shared/lib/async/timeout";
import { clearedAtOf } from "./clearedHistory";
import { rangeAround, type ContiguousRange } from "./storedRanges";
import { loadAround, loadNewer, loadOlder } from "./historyPages";
import { roomOf } from "../rooms/roomMirror";
import type { ChatState } from "../state";
import { resolveReplyQuotes } from "../events/replyQuotes";
import { useUnstoredMessages } from "./unstoredMessages";

/** Reading and comparing more of them takes too long for each message that arrives. */
const MAX_SHOWN = 300;
/** Fills a large screen; the list asks for more by itself. */
const FIRST_SHOWN = 30;
const STEP = 20;
const AROUND = 25;
const SERVER_PAGE = 50;
/** Whoever scrolls waits so long for the home server, where all that is known to be missing is loaded. */
const PATIENCE_MS = 500;

interface Stretch {
  roomId: string;
  /** Open until there are enough messages: what is loaded meanwhile belongs to it. */
  from?: number;
  to: number;
}

interface Reading {
  stretch?: Stretch;
  rows: LocalMessage[];
  /** Own messages that a gap separates from the end of the conversation: whoever wrote them wants to see them. */
  beyond: LocalMessage[];
  hasOlder: boolean;
  hasNewer: boolean;
}

const nothing: Reading = { rows: [], beyond: [], hasOlder: false, hasNewer: false };

/** In the gap after the stretch, and behind it; in the one before it only what is still to be sent. */
async function ownBeyond(
  { accountAddress }: ChatState,
  { messages }: ChatDbKit,
  { roomId, to }: Stretch,
  { after, upTo, gapAfter = after }: ContiguousRange,
): Promise<LocalMessage[]> {
  if (to < Infinity) return [];
  if (upTo < Infinity) return messages.getMessagesOf(accountAddress.value ?? "", roomId, upTo);
  if (gapAfter === after) return [];
  return (await messages.getPendingMessages(roomId)).filter(
    (row) => row.timestamp > gapAfter && row.timestamp <= after,
  );
}

async function read(state: ChatState, stretch?: Stretch): Promise<Reading> {
  const kit = state.chatDbKitRef.value;
  if (!stretch || !kit) return { ...nothing, stretch };
  const { roomId, from } = stretch;
  const { messages } = kit;
  const whole = await rangeAround(kit, roomId, from, true);
  if (from === undefined) {
    const rows = await messages.getMessages(roomId, FIRST_SHOWN, undefined, whole.after);
    const isFull = rows.length === FIRST_SHOWN;
    if (isFull || !whole.hasGapBefore) stretch.from = isFull ? rows[0].timestamp : 0;
    const beyond = await ownBeyond(state, kit, stretch, whole);
    return { stretch, rows, beyond, hasOlder: isFull || whole.hasGapBefore, hasNewer: false };
  }
  stretch.from = Math.max(from, whole.after + 1);
  const upTo = Math.min(stretch.to, whole.upTo);
  const [rows, older, beyond] = await Promise.all([
    messages.getMessagesBetween(roomId, stretch.from, upTo, MAX_SHOWN + 1),
    messages.getMessages(roomId, 1, stretch.from, whole.after),
    ownBeyond(state, kit, stretch, whole),
  ]);
  return {
    stretch,
    rows: rows.slice(0, MAX_SHOWN),
    beyond,
    hasOlder: older.length > 0 || whole.hasGapBefore,
    hasNewer: upTo < Infinity || rows.length > MAX_SHOWN,
  };
}

/** Records that say the same stay the same, so that only changed ones are drawn. */
function keepKnown(messages: DisplayMessage[], previous: DisplayMessage[] = []): DisplayMessage[] {
  const known = new Map(previous.map((message) => [message.id, message]));
  const kept = messages.map((message) => {
    const earlier = known.get(message.id);
    return earlier && isEqual(earlier, message) ? earlier : message;
  });
  return kept.length === previous.length && kept.every((message, i) => message === previous[i]) ? previous : kept;
}

export function createTimeline(state: ChatState) {
  const stretch = shallowRef<Stretch>();
  const openRoom = (roomId: string | null) => void (stretch.value = roomId ? { roomId, to: Infinity } : undefined);
  watch(state.activeRoomId, openRoom, { immediate: true, flush: "sync" });

  const unstored = useUnstoredMessages(state);
  const { data } = useLiveQuery(
    async () => {
      const stored = unstored.findStored();
      return { ...(await read(state, stretch.value)), stored };
    },
    [stretch, state.chatDbKitRef],
    { ...nothing, stored: [] },
  );
  watch(data, ({ stored }) => unstored.forget(stored), { flush: "sync" });
  /** Right after a change of rooms the last reading is still the other room's. */
  const reading = computed(() => (data.value.stretch?.roomId === stretch.value?.roomId ? data.value : nothing));
  /** By itself: whatever happens in any room would have all messages gone through. */
  const readUntil = computed(() => roomOf(state, state.activeRoomId.value ?? "")?.lastReadOutboundTs ?? 0);
  const messages = computed<DisplayMessage[]>((previous) => {
    const { stretch: shown, rows, beyond } = reading.value;
    const all = shown?.to === Infinity ? unstored.complete(shown.roomId, [...rows, ...beyond]) : rows;
    return keepKnown(localToMessages(oneRecordPerCall(all), readUntil.value, state.accountAddress.value), previous);
  });

  /** Of the quoted messages that were never loaded, those the server was asked for since the room was opened. */
  let asked = new Set<string>();
  watch(state.activeRoomId, () => void (asked = new Set()));
  watch(
    () => reading.value.rows,
    (rows) =>
      resolveReplyQuotes(state, rows, asked).catch((error: unknown) =>
        console.warn("[chat-store] quotes not completed:", error),
      ),
  );

  /** Resolves when it is shown, or what somebody else wanted meanwhile. */
  const show = (wanted: Stretch) =>
    new Promise<void>((resolve) => {
      stretch.value = wanted;
      const stop = watch([data, stretch], () => {
        if (data.value.stretch !== stretch.value) return;
        stop();
        resolve();
      });
    });

  /**
   * Looks in the database, then at the server, until `extend` finds a stretch that shows more. A server that does not answer
   * keeps nobody from what is stored: what it tells later comes in between.
   */
  async function page(
    extend: (shown: Stretch & { from: number }, isBelieved?: boolean) => Promise<Stretch | undefined>,
    load: (from: number) => Promise<boolean>,
  ): Promise<void> {
    const roomId = stretch.value?.roomId;
    const patience = sleep(PATIENCE_MS);
    while (roomId && stretch.value?.roomId === roomId) {
      const shown = stretch.value;
      const { from } = shown;
      const wanted = from === undefined ? undefined : await extend({ ...shown, from });
      if (shown !== stretch.value) continue;
      if (wanted) return await show(wanted);
      const loading = load(from ?? Infinity).catch((error: unknown) => {
        console.warn("[chat-store] history not loaded:", roomId, error);
        return false;
      });
      const believed = from === undefined ? undefined : await extend({ ...shown, from }, true);
      const isLoaded = await (believed ? Promise.race([loading, patience]) : loading);
      if (believed && !isLoaded && stretch.value === shown) return await show(believed);
      // where the stretch is open, what was loaded belongs to it; where nothing is left, it says so
      if ((!isLoaded || from === undefined) && stretch.value === shown) return await show({ ...shown });
    }
  }

  const completing = ref(0);
  /** Loads what may be missing between the newest message and the oldest one on screen. */
  async function completeShown(kit: ChatDbKit, roomId: string): Promise<void> {
    const isWanted = async () => {
      const { roomId: shownId, from = Infinity, to } = stretch.value ?? {};
      return shownId === roomId && to === Infinity && (await rangeAround(kit, roomId)).after >= from;
    };
    while (await loadOlder(state, roomId, SERVER_PAGE, Infinity, isWanted));
  }

  /** Ends when they are in `messages`, or cannot be had now. */
  async function older(): Promise<void> {
    const kit = state.chatDbKitRef.value;
    const roomId = stretch.value?.roomId;
    if (!kit || !roomId) return;
    await page(
      async (shown, isBelieved) => {
        const { after } = await rangeAround(kit, roomId, shown.from, isBelieved);
        const rows = await kit.messages.getMessages(roomId, STEP, shown.from, after);
        return rows.length ? { ...shown, from: rows[0].timestamp } : undefined;
      },
      (time) => loadOlder(state, roomId, SERVER_PAGE, time),
    );
    completing.value++;
    completeShown(kit, roomId)
      .catch(() => {}) // whoever scrolls on tries it again
      .finally(() => completing.value--);
  }

  async function newer(): Promise<void> {
    const kit = state.chatDbKitRef.value;
    const roomId = stretch.value?.roomId;
    if (!kit || !roomId) return;
    const newest = () => reading.value.rows.at(-1)?.timestamp ?? 0;
    await page(
      async (shown, isBelieved) => {
        const { upTo } = await rangeAround(kit, roomId, shown.from, isBelieved);
        const rows = await kit.messages.getMessagesBetween(roomId, newest() + 1, upTo, STEP);
        const all = [...reading.value.rows, ...rows];
        const from = all.at(-MAX_SHOWN)?.timestamp ?? shown.from;
        if (rows.length < STEP && upTo === Infinity) return { roomId, from, to: Infinity };
        return rows.length ? { roomId, from, to: rows.at(-1)!.timestamp } : undefined;
      },
      () => loadNewer(state, roomId, SERVER_PAGE, newest()),
    );
  }

  async function showNewest(): Promise<void> {
    const roomId = state.activeRoomId.value;
    if (roomId && (reading.value.hasNewer || data.value.stretch !== stretch.value))
      await show({ roomId, to: Infinity });
  }

  async function showAround(id: string): Promise<"shown" | "unknown" | "unreachable"> {
    const kit = state.chatDbKitRef.value;
    const roomId = state.activeRoomId.value;
    if (!kit || !roomId) return "unknown";
    let eventId = id;
    const find = async (isBelieved?: boolean) => {
      const row = (await kit.messages.getByEventId(id)) ?? (await kit.messages.getByClientId(id));
      eventId = row?.eventId ?? id;
      if (row?.roomId !== roomId || row.timestamp <= clearedAtOf(state, roomId)) return undefined;
      const whole = await rangeAround(kit, roomId, row.timestamp, isBelieved);
      return row.timestamp > whole.after ? { row, ...whole } : undefined;
    };
    let found = await find();
    try {
      const believed = found ?? (await find(true));
      const loading = found ? undefined : loadAround(state, roomId, eventId);
      loading?.catch(() => {}); // maybe nobody waits for it any more
      await (believed ? Promise.race([loading?.catch(() => {}), sleep(PATIENCE_MS)]) : loading);
      found ??= (await find()) ?? believed;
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
    if (roomId !== state.activeRoomId.value) return "unknown";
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
    /** The room's stored messages have been read, be there any or not. */
    isReady: computed(() => !!reading.value.stretch),
    /** Also while a part of the history is still to be loaded. */
    hasOlder: computed(() => reading.value.hasOlder),
    hasNewer: computed(() => reading.value.hasNewer),
    /** Between the messages on screen some may be missing, and are on their way. */
    isCompleting: computed(() => completing.value > 0),
    /** It was to go on with what arrives; a gap may have ended it before. */
    isOpenEnded: computed(() => stretch.value?.to === Infinity),
    loadOlder: older,
    loadNewer: newer,
    showNewest,
    showAround,
  });
}

export type Timeline = ReturnType<typeof createTimeline>;
