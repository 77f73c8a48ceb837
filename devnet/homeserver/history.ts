/** Requests for earlier events: pages of a room's history, single events and their context, and previews of public rooms. */
import { badRequest, notFound } from "./errors.ts";
import { passes, readFilter } from "./filter.ts";
import { canSee, indexAfter, membership, relation, stateBefore, type Room, type RoomEvent } from "./room.ts";
import { checkReader } from "./rooms.ts";
import { findRoom, number, route, syncToken, tokenPosition, type Call } from "./routing.ts";
import { clientEvent } from "./send.ts";
import { isIgnored } from "./sync.ts";

const shown = ({ session }: Call, room: Room, events: RoomEvent[]) =>
  events.map((event) => ({ ...clientEvent(room, event, session, true), room_id: room.id }));

function messages(call: Call) {
  const { store, session, params, query } = call;
  const room = findRoom(call, params[0]);
  if (!wasIn(room, session.userId) || store.users.get(session.userId)!.forgotten.has(room.id))
    checkReader(room, session.userId);
  const filter = readFilter(query.get("filter"));
  const direction = query.get("dir") ?? "f";
  if (!["b", "f"].includes(direction)) throw badRequest("M_INVALID_PARAM", "Query parameter dir must be b or f");
  const back = direction === "b";
  const from = query.get("from") ? tokenPosition(query.get("from")!) : back ? store.position : 0;
  const index = indexAfter(room, from);
  const candidates = back ? room.events.slice(0, index).reverse() : room.events.slice(index);
  const page = candidates.filter((event) => passes(filter, event)).slice(0, number(query, "limit", 10));
  const last = page.at(-1);
  return {
    start: syncToken(from),
    // without `end`, the client knows that no events follow in this direction
    ...(last && { end: syncToken(back ? last.position - 1 : last.position) }),
    // the page may be shorter than the limit, or empty, since hidden events are removed last
    chunk: shown(
      call,
      room,
      page.filter(
        (event) =>
          canSee(room, session.userId, event) &&
          (event.state_key !== undefined || !isIgnored(store.users.get(session.userId)!, event)),
      ),
    ),
  };
}

const wasIn = (room: Room, userId: string) => ["join", "leave", "ban"].includes(membership(room, userId) ?? "");

function findEvent({ store, session, params }: Call) {
  const room = store.rooms.get(params[0]);
  const event = room?.byId.get(params[1]);
  if (!room || !event || !canSee(room, session.userId, event)) throw notFound("Event not found.");
  return { room, event };
}

function context(call: Call) {
  const { room, event } = findEvent(call);
  const limit = number(call.query, "limit", 10);
  const index = room.events.indexOf(event);
  const visible = (events: RoomEvent[]) => events.filter((one) => canSee(room, call.session.userId, one));
  const before = visible(room.events.slice(0, index)).slice(-Math.floor(limit / 2) || Infinity); // -0 would return all
  const after = visible(room.events.slice(index + 1)).slice(0, Math.ceil(limit / 2));
  return {
    event: shown(call, room, [event])[0],
    start: syncToken((before[0] ?? event).position - 1),
    end: syncToken((after.at(-1) ?? event).position),
    events_before: shown(call, room, before.reverse()),
    events_after: shown(call, room, after),
    state: shown(call, room, [...stateBefore(room, index + 1 + after.length).values()]),
  };
}

/** The events that relate to an event with a given relation type, newest first. */
function relations(call: Call) {
  const { room, event } = findEvent(call);
  const { params, query, session } = call;
  const related = (room.relations.get(event.event_id) ?? [])
    .filter((other) => relation(other)?.rel_type === params[2] && canSee(room, session.userId, other))
    .reverse();
  const start = number(query, "from", 0);
  const end = start + number(query, "limit", 5);
  return { chunk: shown(call, room, related.slice(start, end)), ...(end < related.length && { next_batch: `${end}` }) };
}

/** The state and last events of a room, for users who have not joined it. */
function preview(call: Call) {
  const { store, session, params, query } = call;
  const room = findRoom(call, params[0]);
  checkReader(room, session.userId);
  const events = room.events.filter((event) => canSee(room, session.userId, event)).slice(-number(query, "limit", 10));
  return {
    room_id: room.id,
    messages: {
      start: syncToken((events[0]?.position ?? 1) - 1),
      end: syncToken(store.position),
      chunk: shown(call, room, events),
    },
    state: shown(call, room, [...room.state.values()]),
  };
}

/** New events of a room, for users who have not joined it: a long poll. */
async function visitorEvents(call: Call) {
  const { store, session, query, closed } = call;
  const room = findRoom(call, query.get("room_id") ?? "");
  checkReader(room, session.userId);
  const from = query.get("from") ? tokenPosition(query.get("from")!) : store.position;
  const fresh = () => room.events.slice(indexAfter(room, from)).filter((event) => canSee(room, session.userId, event));
  if (!fresh().length) await store.waitForChange(room.id, number(query, "timeout", 0), closed);
  return { start: syncToken(from), end: syncToken(store.position), chunk: shown(call, room, fresh()) };
}

export const historyRoutes = [
  route("GET", "/rooms/*/messages", messages),
  route("GET", "/rooms/*/context/*", context),
  route("GET", "/rooms/*/event/*", (call) => {
    const { room, event } = findEvent(call);
    return shown(call, room, [event])[0];
  }),
  route("GET", "/_matrix/client/v1/rooms/*/relations/*/*", relations),
  route("GET", "/rooms/*/initialSync", preview),
  route("GET", "/events", visitorEvents),
];
