/**
 * Older events of a room, fetched from the home server. Except for `scrollback`, the client's own timeline stays as it
 * is.
 */
import { type Direction, type IRoomEvent, type IStateEvent, Method, RelationType } from "matrix-js-sdk";
import type { MatrixClientService } from "./clientService";
import type { Content } from "./untypedClient";

type RoomEvent = IRoomEvent | IStateEvent;

interface Page {
  chunk: RoomEvent[];
  start?: string;
  end?: string;
}

/**
 * An empty page is not the end: all of its events may be hidden from this account. Some servers repeat the same token
 * forever.
 */
const nextTokenOf = ({ start, end }: Page) => (end === start ? undefined : end);

/**
 * A page of a room's history. By default it goes backwards from the newest event, or from the token `from`, and has the
 * newest event first; the direction "f" goes forwards. `end` is the token of the next page, undefined after the last one.
 * The events are not added to the client's timeline, where a long history would take up memory.
 */
export async function fetchHistory(
  service: MatrixClientService,
  roomId: string,
  from?: string,
  limit = 50,
  direction: `${Direction}` = "b",
): Promise<{ events: RoomEvent[]; end?: string }> {
  let token = from;
  for (;;) {
    const page = await service.runningClient.createMessagesRequest(
      roomId,
      token ?? null,
      limit,
      direction as Direction,
    );
    // many servers return a token even before a room's creation
    const isBeginning = direction === "b" && page.chunk.some(({ type }) => type === "m.room.create");
    token = isBeginning ? undefined : nextTokenOf(page);
    if (page.chunk.length || !token) return { events: page.chunk, end: token };
  }
}

/** All events of a room, the newest first, or only those of one sender or one type. */
export async function* fetchAllEvents(
  service: MatrixClientService,
  roomId: string,
  { sender, type }: { sender?: string; type?: string },
): AsyncGenerator<RoomEvent> {
  const client = service.runningClient;
  const path = `/rooms/${encodeURIComponent(roomId)}/messages`;
  const filter = JSON.stringify({ ...(sender && { senders: [sender] }), ...(type && { types: [type] }) });
  let from: string | undefined;
  do {
    const query = { dir: "b", limit: "100", filter, from };
    const page = await client.http.authedRequest<Page>(Method.Get, path, query);
    yield* page.chunk;
    from = nextTokenOf(page);
  } while (from);
}

/**
 * The event id of a message whose response was lost. A server forgets transaction ids, mostly within the hour, and
 * later events may have pushed the message out of the client's timeline. Looks back to the time `since`.
 */
export async function findSentEvent(
  service: MatrixClientService,
  roomId: string,
  transactionId: string,
  since: number,
): Promise<string | undefined> {
  for await (const event of fetchAllEvents(service, roomId, { sender: service.runningClient.getUserId()! })) {
    if (event.unsigned?.transaction_id === transactionId) return event.event_id;
    if (event.origin_server_ts < since) return undefined;
  }
  return undefined;
}

/** The event as the server stores it; null when it can't be fetched. */
export async function fetchRoomEvent(
  { client }: MatrixClientService,
  roomId: string,
  eventId: string,
): Promise<Content | null> {
  try {
    return ((await client?.fetchRoomEvent(roomId, eventId)) as Content | undefined) ?? null;
  } catch (error) {
    console.warn("[matrix-client] fetchRoomEvent error:", error);
    return null;
  }
}

/** The ids of all edits of a message, replaced ones included. */
export async function fetchEditIds(service: MatrixClientService, roomId: string, eventId: string): Promise<string[]> {
  const editIds: string[] = [];
  let from: string | undefined;
  do {
    const page = await service.runningClient.fetchRelations(roomId, eventId, RelationType.Replace, null, { from });
    editIds.push(...page.chunk.map((event) => event.event_id));
    from = page.next_batch ?? undefined;
  } while (from);
  return editIds;
}

interface ContextResponse {
  event?: RoomEvent;
  events_before?: RoomEvent[];
  events_after?: RoomEvent[];
  /** Pagination tokens before the first event and after the last one. */
  start?: string;
  end?: string;
}

export interface EventContext extends Pick<ContextResponse, "start" | "end"> {
  events: RoomEvent[];
}

/**
 * The event with up to half the limit on each side, oldest first. Fails when the server doesn't know it or can't be
 * reached.
 */
export async function fetchEventContext(
  service: MatrixClientService,
  roomId: string,
  eventId: string,
  limit = 50,
): Promise<EventContext> {
  const path = `/rooms/${[roomId, "context", eventId].map(encodeURIComponent).join("/")}`;
  const response = await service.runningClient.http.authedRequest<ContextResponse>(Method.Get, path, {
    limit: `${limit}`,
  });
  const { events_before: before = [], event, events_after: after = [], start, end } = response;
  return { events: [...before.reverse(), ...(event ? [event] : []), ...after], start, end };
}

/** Loads older events into the client's timeline of the room. */
export async function scrollback(service: MatrixClientService, roomId: string, limit = 50): Promise<void> {
  const room = service.getRoom(roomId);
  if (!room) return;
  try {
    await service.client?.scrollback(room, limit);
  } catch (error) {
    console.warn("[matrix-client] scrollback error:", error);
  }
}
