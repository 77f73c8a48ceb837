/**
 * Where all that the home server tells comes in: events of the sync, of the history and single ones. Malformed ones are
 * dropped and long names cut here, so that nobody further inside has to look at that again.
 */
import type { MatrixClient } from "matrix-js-sdk";
import type { ISyncResponse } from "matrix-js-sdk/lib/sync-accumulator";
import type { QueryDict } from "matrix-js-sdk/lib/utils";
import { clampTimestamps } from "./serverTime";
import { truncateState } from "./truncateState";
import type { SyncRequests } from "./syncRequests";

type Fields = Record<string, unknown>;

const isRecord = (value: unknown): value is Fields =>
  typeof value === "object" && value !== null && !Array.isArray(value);

/** Beyond it there is no date. */
const LAST_TIME = 8.64e15;
const isTime = (value: unknown) => typeof value === "number" && Math.abs(value) <= LAST_TIME;
const isText = (value: unknown) => typeof value === "string";

/** Account data, typing notices and what an invitation shows of its room have no more than that. */
const isEvent = (event: unknown): event is Fields =>
  isRecord(event) && isText(event.type) && isRecord(event.content) && isRecord(event.unsigned ?? {});

const isRoomEvent = (event: unknown): event is Fields =>
  isEvent(event) &&
  [event.event_id, event.sender, event.state_key ?? "", event.redacts ?? ""].every(isText) &&
  isTime(event.origin_server_ts);

const roomEvents = (events: unknown[]): Fields[] => truncateState(clampTimestamps(events.filter(isRoomEvent)));

const PARTS_OF_ROOMS = new Set(["timeline", "state", "state_after", "org.matrix.msc4222.state_after"]);

function checkParts(parts: unknown): void {
  for (const [name, part] of Object.entries(parts ?? {}) as [string, Fields | undefined][]) {
    if (!Array.isArray(part?.events)) continue;
    part.events = PARTS_OF_ROOMS.has(name)
      ? roomEvents(part.events)
      : truncateState(part.events.filter(isEvent), name === "invite_state");
  }
}

function checkSync(answer: ISyncResponse): ISyncResponse {
  checkParts(answer);
  for (const rooms of Object.values(answer.rooms ?? {})) Object.values(rooms ?? {}).forEach(checkParts);
  return answer;
}

const LISTS = ["chunk", "events_before", "events_after", "state"];

/** A page of history, what stands around an event, the members of a room. */
function checkPage(answer: Fields): void {
  for (const name of LISTS) if (Array.isArray(answer[name])) answer[name] = roomEvents(answer[name]);
  if ("event" in answer && !isRoomEvent(answer.event)) delete answer.event;
}

export function validateResponses(client: MatrixClient, syncRequests: SyncRequests): void {
  const { http } = client;
  const { authedRequest } = http;
  const ask = <T>(...request: Parameters<typeof authedRequest>) => authedRequest.apply(http, request) as Promise<T>;
  http.authedRequest = async <T>(...request: Parameters<typeof authedRequest>): Promise<T> => {
    const [method, path, query = {}, ...rest] = request;
    if (path === "/sync") {
      const sync = async (syncQuery: QueryDict) => checkSync(await ask(method, path, syncQuery, ...rest));
      return (await syncRequests.send(client, query, sync)) as T;
    }
    const answer = await ask<T>(...request);
    if (!path.startsWith("/rooms/") || !isRecord(answer)) return answer;
    if (/^\/rooms\/[^/]+\/event\//.test(path) && !isRoomEvent(answer)) throw new TypeError("A malformed event");
    checkPage(answer);
    return answer;
  };
}
