/** The history of a room: page by page from the home server into the database, where the views find it. */
import type { HistoryGap } from "#entities/chat/db/index";
import type { DisplayMessage } from "#entities/chat/types";
import { changesAnotherMessage } from "../events/changedMessages";
import { clearedAtOf } from "./clearedHistory";
import { newestTimeIn, type RawEvent } from "../clientRoom";
import { readMessage, toIncoming } from "../events/eventMessage";
import { gapsOf, isGapBefore, withGap } from "./findGaps";
import { runExclusive } from "./runExclusive";
import { resolveQuotes } from "../events/replyQuotes";
import { storeEvents } from "../events/storeEvents";
import { countSoon } from "../reading/countingTurns";
import { roomOf } from "../rooms/roomMirror";
import type { ChatState } from "../state";

const AROUND = 50;

/** One that cannot be read does not cost the others. */
async function tryToRead(
  state: ChatState,
  event: RawEvent,
  roomId: string,
  page: RawEvent[],
): Promise<DisplayMessage | undefined> {
  try {
    const message = changesAnotherMessage(event) ? undefined : await readMessage(state, event, roomId, page);
    const { content, deleted, type, fileInfo } = message ?? {};
    return content || deleted || fileInfo || type === "system" ? message : undefined;
  } catch (error) {
    console.warn("[chat-store] event could not be read:", event.event_id, error);
    return undefined;
  }
}

/** `page`: the oldest event first. `isAmidStored`: older messages are stored already, and may have been taken back since. */
async function storeHistory(state: ChatState, roomId: string, page: RawEvent[], isAmidStored: boolean): Promise<void> {
  const kit = state.chatDbKitRef.value;
  const clearedAt = clearedAtOf(state, roomId);
  const events = page.filter((event) => event.origin_server_ts! > clearedAt);
  const read = await Promise.all(events.map((event) => tryToRead(state, event, roomId, page)));
  const messages = await resolveQuotes(
    state,
    read.filter((message) => message !== undefined),
  );
  if (!kit) return;
  const byId = new Map(events.map((event) => [event.event_id, event]));
  const incoming = messages.map((message) => toIncoming(message, byId.get(message.id)!));
  await storeEvents(state, roomId, events, incoming, isAmidStored);
  // the server counts calls that were taken, too, and nothing in a muted room
  if (roomOf(state, roomId)?.unreadCount) countSoon(state, roomId);
}

/** What is stored now, and where the server goes on before it and after it; without a place there is nothing more. */
interface Loaded {
  oldest: number;
  newest: number;
  before?: string;
  after?: string;
  /** The gap that they were loaded for. */
  gap?: HistoryGap;
}

/** The gaps that are left: one that the messages were put into becomes two. */
const withoutLoaded = (gaps: HistoryGap[], { oldest, newest, before, after, gap: filled }: Loaded): HistoryGap[] =>
  gaps.flatMap((gap) => {
    const isFilled = gap.after === filled?.after && gap.before === filled.before; // perhaps all within a millisecond
    if (!isFilled && (gap.before <= oldest || gap.after >= newest)) return [gap];
    const rest: HistoryGap[] = [];
    if (after && newest <= gap.before) rest.push({ ...gap, after: newest, next: after });
    if (before && gap.after <= oldest) rest.push({ ...gap, before: oldest, token: before });
    return rest;
  });

const isRefused = (error: unknown) => [400, 404].includes((error as { httpStatus?: number } | null)?.httpStatus ?? 0);

type FetchPage = ChatState["service"]["fetchHistory"];

interface FillOptions {
  forwards?: boolean;
  fetchPage?: FetchPage;
}

/** Asks for the next page while the last one is being stored. Only for who goes on at once: it may be outdated later. */
export function prefetchPages({ service }: ChatState): FetchPage {
  let next: { token: string; page: ReturnType<FetchPage> } | undefined;
  return async (roomId, token, ...options) => {
    const page = await (next && next.token === token ? next.page : service.fetchHistory(roomId, token, ...options));
    next = page.end ? { token: page.end, page: service.fetchHistory(roomId, page.end, ...options) } : undefined;
    next?.page.catch(() => {}); // heard of when its turn comes
    return page;
  };
}

/** Loads a page of a gap from its newer end, or `forwards` from where a jump left it. */
async function fillGap(
  state: ChatState,
  roomId: string,
  gap: HistoryGap,
  limit: number,
  { forwards = false, fetchPage = (...page) => state.service.fetchHistory(...page) }: FillOptions = {},
) {
  const kit = state.chatDbKitRef.value;
  if (!kit) return;
  const token = forwards ? gap.next : gap.token;
  const direction = forwards ? "f" : "b";
  const isThis = (other: HistoryGap) => other.after === gap.after && other.before === gap.before;
  await kit.historyGaps.change(roomId, (gaps) => gaps ?? [gap]); // else none that comes meanwhile would be noted
  try {
    const { events, end } = await fetchPage(roomId, token, limit, direction);
    if (!forwards) events.reverse();
    const isAmidStored = forwards || (await kit.messages.getMessages(roomId, 1, gap.before)).length > 0;
    await storeHistory(state, roomId, events, isAmidStored);
    const times = events.map((event) => event.origin_server_ts);
    const loaded = forwards
      ? { oldest: gap.after, newest: end ? Math.max(...times) : Infinity, after: end, gap }
      : { oldest: end ? Math.min(...times) : -Infinity, newest: gap.before, before: end, gap };
    // what arrives follows on the newest event of all only if nothing is passed over
    const isInDoubt = !forwards && gap.before === Infinity && !kit.eventWriter.gaplessRooms.has(roomId);
    const takeOut = (gaps: HistoryGap[] = []) => {
      // Those noted since the page was asked for stand before this one, and it knows nothing of them.
      const place = forwards ? 0 : gaps.findIndex(isThis);
      const newer = place < 0 ? gaps.length : place;
      return [...gaps.slice(0, newer), ...withoutLoaded(gaps.slice(newer), loaded)];
    };
    await kit.historyGaps.change(roomId, takeOut, isInDoubt ? Math.max(gap.after, ...times) : undefined);
  } catch (error) {
    if (!token || !isRefused(error)) throw error;
    // the server no longer knows the place: from the gap's other end, or from the newest event once more
    const { after, believedAfter } = gap;
    const anew = forwards ? { ...gap, next: undefined } : { after, before: Infinity, believedAfter };
    await kit.historyGaps.change(roomId, (gaps = []) =>
      gaps.flatMap((other) => {
        if (other.before === gap.before) return [anew];
        return other.before > gap.before && !forwards ? [] : [other];
      }),
    );
  }
}

const knownGaps = async (state: ChatState, roomId: string): Promise<HistoryGap[]> =>
  state.chatDbKitRef.value ? await gapsOf(state.chatDbKitRef.value, roomId) : [];

/**
 * Loads the next page before a time, by default the newest that is missing; gives whether there was anything left to load.
 * Throws when the server cannot be asked. `isWanted` is asked when its turn comes: the load before it may have been enough.
 */
export const loadOlder = (
  state: ChatState,
  roomId: string,
  limit: number,
  time = Infinity,
  isWanted = async () => true,
  fetchPage?: FetchPage,
): Promise<boolean> =>
  runExclusive(state, roomId, async () => {
    if (!(await isWanted())) return false;
    const gap = (await knownGaps(state, roomId)).find((one) => !one.token || isGapBefore(one, time));
    if (gap) await fillGap(state, roomId, gap, limit, { fetchPage });
    return !!gap;
  });

/** The same for what follows a time. */
export const loadNewer = (state: ChatState, roomId: string, limit: number, time: number): Promise<boolean> =>
  runExclusive(state, roomId, async () => {
    const gap = (await knownGaps(state, roomId)).findLast((one) => !isGapBefore(one, time));
    if (gap) await fillGap(state, roomId, gap, limit, { forwards: !!gap.next });
    return !!gap;
  });

/** Loads a message with what was said around it. False when the server does not know it; throws when it cannot be asked. */
export async function loadAround(state: ChatState, roomId: string, eventId: string): Promise<boolean> {
  const asking = state.service.fetchEventContext(roomId, eventId, AROUND);
  asking.catch(() => {}); // heard of when its turn comes
  return await runExclusive(state, roomId, async () => {
    const kit = state.chatDbKitRef.value;
    let context;
    try {
      context = await asking;
    } catch (error) {
      if (isRefused(error)) return false;
      throw error;
    }
    const { events, start, end } = context;
    const times = events.map((event) => event.origin_server_ts);
    const loaded = { oldest: Math.min(...times), newest: Math.max(...times), before: start, after: end };
    const heardUpTo = newestTimeIn(state.service.getRoom(roomId));
    if (loaded.newest > heardUpTo) await kit?.historyGaps.change(roomId, (gaps) => gaps && withGap(gaps, heardUpTo)); // the sync lags behind
    const [newest] = await knownGaps(state, roomId);
    if (newest && !newest.token) await fillGap(state, roomId, newest, AROUND); // a gap needs two ends
    await storeHistory(state, roomId, events, true);
    await kit?.historyGaps.change(roomId, (gaps) => gaps && withoutLoaded(gaps, loaded));
    return true;
  });
}
