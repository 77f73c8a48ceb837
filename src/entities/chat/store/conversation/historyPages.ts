/** The history of a room: page by page from the home server into the database, where the views find it. */
import type { HistoryHole } from "#entities/chat/db/index";
import type { DisplayMessage } from "#entities/chat/types";
import { changesAnotherMessage } from "../events/changedMessages";
import { clearedAtOf } from "./clearedHistory";
import { newestTimeIn, type RawEvent } from "../clientRoom";
import { readMessage, toIncoming } from "../events/eventMessage";
import { holesOf, isBefore, withHole } from "./findHoles";
import { inTurn } from "./historyTurns";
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
  /** The hole that they were loaded for. */
  hole?: HistoryHole;
}

/** The holes that are left: one that the messages were put into becomes two. */
const withoutLoaded = (holes: HistoryHole[], { oldest, newest, before, after, hole: filled }: Loaded): HistoryHole[] =>
  holes.flatMap((hole) => {
    const isFilled = hole.after === filled?.after && hole.before === filled.before; // perhaps all within a millisecond
    if (!isFilled && (hole.before <= oldest || hole.after >= newest)) return [hole];
    const rest: HistoryHole[] = [];
    if (after && newest <= hole.before) rest.push({ ...hole, after: newest, next: after });
    if (before && hole.after <= oldest) rest.push({ ...hole, before: oldest, token: before });
    return rest;
  });

const isRefused = (error: unknown) => [400, 404].includes((error as { httpStatus?: number } | null)?.httpStatus ?? 0);

type FetchPage = ChatState["service"]["fetchHistory"];

interface FillOptions {
  forwards?: boolean;
  fetchPage?: FetchPage;
}

/** Asks for the next page while the last one is being stored. Only for who goes on at once: it may be outdated later. */
export function fetchAhead({ service }: ChatState): FetchPage {
  let next: { token: string; page: ReturnType<FetchPage> } | undefined;
  return async (roomId, token, ...options) => {
    const page = await (next && next.token === token ? next.page : service.fetchHistory(roomId, token, ...options));
    next = page.end ? { token: page.end, page: service.fetchHistory(roomId, page.end, ...options) } : undefined;
    next?.page.catch(() => {}); // heard of when its turn comes
    return page;
  };
}

/** Loads a page of a hole from its newer end, or `forwards` from where a jump left it. */
async function fillHole(
  state: ChatState,
  roomId: string,
  hole: HistoryHole,
  limit: number,
  { forwards = false, fetchPage = (...page) => state.service.fetchHistory(...page) }: FillOptions = {},
) {
  const kit = state.chatDbKitRef.value;
  if (!kit) return;
  const token = forwards ? hole.next : hole.token;
  const direction = forwards ? "f" : "b";
  const isThis = (other: HistoryHole) => other.after === hole.after && other.before === hole.before;
  await kit.historyHoles.change(roomId, (holes) => holes ?? [hole]); // else none that comes meanwhile would be noted
  try {
    const { events, end } = await fetchPage(roomId, token, limit, direction);
    if (!forwards) events.reverse();
    const isAmidStored = forwards || (await kit.messages.getMessages(roomId, 1, hole.before)).length > 0;
    await storeHistory(state, roomId, events, isAmidStored);
    const times = events.map((event) => event.origin_server_ts);
    const loaded = forwards
      ? { oldest: hole.after, newest: end ? Math.max(...times) : Infinity, after: end, hole }
      : { oldest: end ? Math.min(...times) : -Infinity, newest: hole.before, before: end, hole };
    // what arrives follows on the newest event of all only if nothing is passed over
    const isInDoubt = !forwards && hole.before === Infinity && !kit.eventWriter.unbroken.has(roomId);
    const takeOut = (holes: HistoryHole[] = []) => {
      // Those noted since the page was asked for stand before this one, and it knows nothing of them.
      const place = forwards ? 0 : holes.findIndex(isThis);
      const newer = place < 0 ? holes.length : place;
      return [...holes.slice(0, newer), ...withoutLoaded(holes.slice(newer), loaded)];
    };
    await kit.historyHoles.change(roomId, takeOut, isInDoubt ? Math.max(hole.after, ...times) : undefined);
  } catch (error) {
    if (!token || !isRefused(error)) throw error;
    // the server no longer knows the place: from the hole's other end, or from the newest event once more
    const { after, believedAfter } = hole;
    const anew = forwards ? { ...hole, next: undefined } : { after, before: Infinity, believedAfter };
    await kit.historyHoles.change(roomId, (holes = []) =>
      holes.flatMap((other) => {
        if (other.before === hole.before) return [anew];
        return other.before > hole.before && !forwards ? [] : [other];
      }),
    );
  }
}

const knownHoles = async (state: ChatState, roomId: string): Promise<HistoryHole[]> =>
  state.chatDbKitRef.value ? await holesOf(state.chatDbKitRef.value, roomId) : [];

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
  inTurn(state, roomId, async () => {
    if (!(await isWanted())) return false;
    const hole = (await knownHoles(state, roomId)).find((one) => !one.token || isBefore(one, time));
    if (hole) await fillHole(state, roomId, hole, limit, { fetchPage });
    return !!hole;
  });

/** The same for what follows a time. */
export const loadNewer = (state: ChatState, roomId: string, limit: number, time: number): Promise<boolean> =>
  inTurn(state, roomId, async () => {
    const hole = (await knownHoles(state, roomId)).findLast((one) => !isBefore(one, time));
    if (hole) await fillHole(state, roomId, hole, limit, { forwards: !!hole.next });
    return !!hole;
  });

/** Loads a message with what was said around it. False when the server does not know it; throws when it cannot be asked. */
export async function loadAround(state: ChatState, roomId: string, eventId: string): Promise<boolean> {
  const asking = state.service.fetchEventContext(roomId, eventId, AROUND);
  asking.catch(() => {}); // heard of when its turn comes
  return await inTurn(state, roomId, async () => {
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
    if (loaded.newest > heardUpTo)
      await kit?.historyHoles.change(roomId, (holes) => holes && withHole(holes, heardUpTo)); // the sync lags behind
    const [newest] = await knownHoles(state, roomId);
    if (newest && !newest.token) await fillHole(state, roomId, newest, AROUND); // a hole needs two ends
    await storeHistory(state, roomId, events, true);
    await kit?.historyHoles.change(roomId, (holes) => holes && withoutLoaded(holes, loaded));
    return true;
  });
}
