/**
 * Validates all events that the home server sends, whether in a sync, a page of history or alone, before the client
 * sees them. Malformed events are dropped, long names truncated and future timestamps clamped.
 */
import type { MatrixClient } from "matrix-js-sdk";
import type { ISyncResponse } from "matrix-js-sdk/lib/sync-accumulator";
import type { QueryDict } from "matrix-js-sdk/lib/utils";
import { clampTimestamps } from "./serverTime";
import type { SyncRequests } from "./syncRequests";
import { truncateState } from "./truncateState";

type Fields = Record<string, unknown>;

const isRecord = (value: unknown): value is Fields =>
  typeof value === "object" && value !== null && !Array.isArray(value);

/** The largest time that a `Date` can hold. */
const MAX_TIME = 8.64e15;
const isTime = (value: unknown) => typeof value === "number" && Math.abs(value) <= MAX_TIME;
const isText = (value: unknown) => typeof value === "string";

/** Account data, typing notices and the state in an invitation have no other fields. */
const isEvent = (event: unknown): event is Fields =>
  isRecord(event) && isText(event.type) && isRecord(event.content) && isRecord(event.unsigned ?? {});

const isRoomEvent = (event: unknown): event is Fields =>
  isEvent(event) &&
  [event.event_id, event.sender, event.state_key ?? "", event.redacts ?? ""].every(isText) &&
  isTime(event.origin_server_ts);

const validRoomEvents = (events: unknown[]): Fields[] => truncateState(clampTimestamps(events.filter(isRoomEvent)));

const ROOM_EVENT_SECTIONS = new Set(["timeline", "state", "state_after", "org.matrix.msc4222.state_after"]);

function validateSections(sections: unknown): void {
  for (const [name, section] of Object.entries(sections ?? {}) as [string, Fields | undefined][]) {
    if (!Array.isArray(section?.events)) continue;
    section.events = ROOM_EVENT_SECTIONS.has(name)
      ? validRoomEvents(section.events)
      : truncateState(section.events.filter(isEvent), name === "invite_state");
  }
}

function validateSync(response: ISyncResponse): ISyncResponse {
  validateSections(response);
  for (const rooms of Object.values(response.rooms ?? {})) Object.values(rooms ?? {}).forEach(validateSections);
  return response;
}

const EVENT_LISTS = ["chunk", "events_before", "events_after", "state"];

/** For a page of history, the context of an event or the members of a room. */
function validatePage(response: Fields): void {
  for (const name of EVENT_LISTS) if (Array.isArray(response[name])) response[name] = validRoomEvents(response[name]);
  if ("event" in response && !isRoomEvent(response.event)) delete response.event;
}

/** Validates all responses that the client gets from now on, and sends its sync requests through `syncRequests`. */
export function validateResponses(client: MatrixClient, syncRequests: SyncRequests): void {
  const { http } = client;
  const { authedRequest } = http;
  const send = <T>(...request: Parameters<typeof authedRequest>) => authedRequest.apply(http, request) as Promise<T>;
  http.authedRequest = async <T>(...request: Parameters<typeof authedRequest>): Promise<T> => {
    const [method, path, query = {}, ...rest] = request;
    if (path === "/sync") {
      const sync = async (syncQuery: QueryDict) => validateSync(await send(method, path, syncQuery, ...rest));
      return (await syncRequests.send(client, query, sync)) as T;
    }
    const response = await send<T>(...request);
    if (!path.startsWith("/rooms/") || !isRecord(response)) return response;
    if (/^\/rooms\/[^/]+\/event\//.test(path) && !isRoomEvent(response)) throw new TypeError("A malformed event");
    validatePage(response);
    return response;
  };
}
