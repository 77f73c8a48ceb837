export type Content = Record<string, unknown>;

export interface RoomEvent {
  event_id: string;
  type: string;
  room_id: string;
  sender: string;
  content: Content;
  state_key?: string;
  origin_server_ts: number;
  redacts?: string;
  /** Position in the order of all changes on the server. */
  position: number;
  /** History visibility of the room when the event was sent. */
  visibility: string;
  /** The id of the previous state event that this one replaced. */
  replaces?: string;
  redactedBy?: string;
  /** The device that sent the event, and its transaction id for the request. */
  device?: string;
  transaction?: string;
}

export interface Receipt {
  event_id: string;
  ts: number;
  position: number;
}

export interface Room {
  id: string;
  version: string;
  /** The position of the last change that members can see. */
  position: number;
  events: RoomEvent[];
  receipts: Map<string, Receipt>;
  typing: Map<string, NodeJS.Timeout>;
  typingPosition: number;
  // The fields below are derived from the events.
  byId: Map<string, RoomEvent>;
  state: Map<string, RoomEvent>;
  joined: Set<string>;
  /** Events that relate to an event, by its id. */
  relations: Map<string, RoomEvent[]>;
  /** Event ids by sender, device and transaction id. */
  requests: Map<string, string>;
}

export function newRoom(id: string, version: string): Room {
  return {
    id,
    version,
    position: 0,
    events: [],
    receipts: new Map(),
    typing: new Map(),
    typingPosition: 0,
    byId: new Map(),
    state: new Map(),
    joined: new Set(),
    relations: new Map(),
    requests: new Map(),
  };
}

export const stateKey = (type: string, key = "") => `${type}\n${key}`;

export const stateEvent = (room: Room, type: string, key = "") => room.state.get(stateKey(type, key));

export const membership = (room: Room, userId: string) =>
  stateEvent(room, "m.room.member", userId)?.content.membership as string | undefined;

export const requestKey = (event: Pick<RoomEvent, "sender" | "type" | "redacts" | "device" | "transaction">) =>
  JSON.stringify([event.sender, event.device, event.type, event.redacts, event.transaction]);

/** Appends an accepted event. */
export function addEvent(room: Room, event: RoomEvent) {
  room.events.push(event);
  room.byId.set(event.event_id, event);
  room.position = event.position;
  if (event.transaction) room.requests.set(requestKey(event), event.event_id);
  const target = relation(event)?.event_id;
  if (target) room.relations.set(target, [...(room.relations.get(target) ?? []), event]);
  if (event.state_key === undefined) return;
  room.state.set(stateKey(event.type, event.state_key), event);
  if (event.type !== "m.room.member") return;
  if (event.content.membership === "join") room.joined.add(event.state_key);
  else room.joined.delete(event.state_key);
}

export function relation(event: RoomEvent) {
  const relates = event.content["m.relates_to"] as { rel_type?: string; event_id?: string; key?: string } | undefined;
  return relates?.rel_type && relates.event_id ? relates : undefined;
}

/** The state as it was before `room.events[index]`. */
export function stateBefore(room: Room, index: number): Map<string, RoomEvent> {
  const state = new Map(room.state);
  for (const event of room.events.slice(index).reverse()) {
    if (event.state_key === undefined) continue;
    const key = stateKey(event.type, event.state_key);
    if (event.replaces) state.set(key, room.byId.get(event.replaces)!);
    else state.delete(key);
  }
  return state;
}

/** The index of the first event after a position. */
export function indexAfter(room: Room, position: number) {
  let index = room.events.length;
  while (index > 0 && room.events[index - 1].position > position) index--;
  return index;
}

/** Whether a user may read an event. This depends on the history visibility at its time, and on the user's membership then and later. */
export function canSee(room: Room, userId: string, event: RoomEvent) {
  if (event.visibility === "world_readable" || event.state_key === userId) return true;
  let member = stateEvent(room, "m.room.member", userId);
  let joinedLater = false;
  while (member && member.position > event.position) {
    joinedLater ||= member.content.membership === "join";
    member = member.replaces ? room.byId.get(member.replaces) : undefined;
  }
  const membershipThen = member?.content.membership;
  if (membershipThen === "join" || (joinedLater && event.visibility === "shared")) return true;
  return membershipThen === "invite" && joinedLater && event.visibility === "invited";
}
