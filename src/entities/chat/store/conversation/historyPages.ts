/**
 * Loads the history of a room page by page from the home server into the database, where the views find it. Each page makes
 * a gap in the stored history smaller.
 */
import type { HistoryGap } from "#entities/chat/db/index";
import type { ChatDbKit } from "#entities/chat/kit/index";
import type { DisplayMessage } from "#entities/chat/types";
import { changesAnotherMessage } from "../events/changedMessages";
import { clearedAtOf } from "./clearedHistory";
import { newestTimeIn, type RawEvent } from "../clientRoom";
import { readMessage, toIncoming } from "../events/eventMessage";
import { addKnownQuotes } from "../events/replyQuotes";
import { storeEvents } from "../events/storeEvents";
import { recountSoon } from "../reading/recountUnread";
import { roomOf } from "../rooms/roomMirror";
import type { ChatState } from "../state";

const CONTEXT_SIZE = 50;
/** If the server refuses a token so soon after the page with it was stored, it may refuse each one. Then callers try again later. */
const NEW_TOKEN_MS = 3000;

/** Undefined if the event is no message or can't be read. An error must not keep the rest of the page from being stored. */
async function readSafely(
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

/** `page` begins with the oldest event. With `hasOlderStored`, its redactions may concern messages that are stored already. */
async function storePage(state: ChatState, roomId: string, page: RawEvent[], hasOlderStored: boolean): Promise<void> {
  const kit = state.chatDbKitRef.value;
  const clearedAt = clearedAtOf(state, roomId);
  const events = page.filter((event) => event.origin_server_ts! > clearedAt);
  const read = await Promise.all(events.map((event) => readSafely(state, event, roomId, page)));
  const messages = await addKnownQuotes(
    state,
    read.filter((message) => message !== undefined),
  );
  if (!kit) return;
  const byId = new Map(events.map((event) => [event.event_id, event]));
  const incoming = messages.map((message) => toIncoming(message, byId.get(message.id)!));
  await storeEvents(state, roomId, events, incoming, hasOlderStored);
  // the server also counts answered calls, and nothing in a muted room
  if (roomOf(state, roomId)?.unreadCount) recountSoon(state, roomId);
}

const isRefused = (error: unknown) => [400, 404].includes((error as { httpStatus?: number } | null)?.httpStatus ?? 0);

type FetchPage = ChatState["service"]["fetchHistory"];

interface FillOptions {
  forwards?: boolean;
  fetchPage?: FetchPage;
}

/** Requests the next page while the last one is being stored. Only for loading one page after the other, since a page is soon outdated. */
export function prefetchPages({ service }: ChatState): FetchPage {
  let next: { token: string; page: ReturnType<FetchPage> } | undefined;
  return async (roomId, token, ...options) => {
    const page = await (next && next.token === token ? next.page : service.fetchHistory(roomId, token, ...options));
    next = page.end ? { token: page.end, page: service.fetchHistory(roomId, page.end, ...options) } : undefined;
    next?.page.catch(() => {}); // handled when the page is awaited
    return page;
  };
}

/** Loads one page of a gap, backwards from its newer end or `forwards` from its older one. */
async function fillGap(
  state: ChatState,
  kit: ChatDbKit,
  roomId: string,
  gap: HistoryGap,
  limit: number,
  { forwards = false, fetchPage = (...page) => state.service.fetchHistory(...page) }: FillOptions = {},
): Promise<void> {
  const token = forwards ? gap.next : gap.token;
  const { returnedTokens } = state.conversation;
  try {
    const { events, end } = await fetchPage(roomId, token, limit, forwards ? "f" : "b");
    if (!forwards) events.reverse();
    const hasOlderStored = forwards || (await kit.messages.getMessages(roomId, 1, gap.before)).length > 0;
    await storePage(state, roomId, events, hasOlderStored);
    const times = events.map((event) => event.origin_server_ts);
    await kit.history.markPageLoaded(roomId, gap, { times, end, forwards });
    if (end) returnedTokens.set(roomId, { token: end, at: performance.now() });
  } catch (error) {
    if (!token || !isRefused(error)) throw error;
    const returned = returnedTokens.get(roomId);
    if (token === returned?.token && performance.now() - returned.at < NEW_TOKEN_MS) throw error;
    await kit.history.dropToken(roomId, gap, forwards);
  }
}

/**
 * Loads the next page before `time`, by default the newest one that is missing. Returns whether there was anything to load, and
 * throws if the server can't be reached. `isWanted` is asked after earlier loads have ended, which may have been enough.
 */
export async function loadOlder(
  state: ChatState,
  roomId: string,
  limit: number,
  time = Infinity,
  isWanted = async () => true,
  fetchPage?: FetchPage,
): Promise<boolean> {
  const kit = state.chatDbKitRef.value;
  if (!kit) return false;
  return await kit.history.mutex.run(roomId, async () => {
    const gap = (await isWanted()) && (await kit.history.gapBefore(roomId, time));
    if (gap) await fillGap(state, kit, roomId, gap, limit, { fetchPage });
    return !!gap;
  });
}

/** Loads the next page after `time`, like `loadOlder`. */
export async function loadNewer(state: ChatState, roomId: string, limit: number, time: number): Promise<boolean> {
  const kit = state.chatDbKitRef.value;
  if (!kit) return false;
  return await kit.history.mutex.run(roomId, async () => {
    const gap = await kit.history.gapAfter(roomId, time);
    if (gap) await fillGap(state, kit, roomId, gap, limit, { forwards: !!gap.next });
    return !!gap;
  });
}

/** Loads a message and those around it. Returns false if the server doesn't know it, and throws if it can't be reached. */
export async function loadAround(state: ChatState, roomId: string, eventId: string): Promise<boolean> {
  const kit = state.chatDbKitRef.value;
  if (!kit) return false;
  const request = state.service.fetchEventContext(roomId, eventId, CONTEXT_SIZE);
  request.catch(() => {}); // handled below
  return await kit.history.mutex.run(roomId, async () => {
    let context;
    try {
      context = await request;
    } catch (error) {
      if (isRefused(error)) return false;
      throw error;
    }
    const { events, start, end } = context;
    const times = events.map((event) => event.origin_server_ts);
    const loaded = { oldest: Math.min(...times), newest: Math.max(...times), olderToken: start, newerToken: end };
    // if the sync lags behind, there is a gap between its newest event and these messages
    const syncedUntil = newestTimeIn(state.service.getRoom(roomId));
    if (loaded.newest > syncedUntil) await kit.history.addGapAfter(roomId, syncedUntil);
    // the newer end of the newest gap has to be known before these messages can divide it
    const newest = await kit.history.gapBefore(roomId);
    if (newest && !newest.token) await fillGap(state, kit, roomId, newest, CONTEXT_SIZE);
    await storePage(state, roomId, events, true);
    await kit.history.markRangeLoaded(roomId, loaded);
    return true;
  });
}
