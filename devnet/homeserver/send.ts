import { randomBytes } from "node:crypto";
import { isDeepStrictEqual } from "node:util";
import { badRequest, MatrixError } from "./errors.ts";
import { notifyPushers } from "./pushers.ts";
import { countUnread } from "./pushRules.ts";
import { relation, requestKey, stateEvent, type Content, type Room, type RoomEvent } from "./room.ts";
import { authorise, type Draft } from "./rules.ts";
import type { Session, Store } from "./store.ts";

/** The protocol's limit of 65,536 bytes, minus the size of the hashes and signatures that real servers add. */
const MAX_EVENT_BYTES = 65536 - 440;

/** The content fields that remain in a redacted event. */
const keptFields: Record<string, string[] | undefined> = {
  "m.room.member": ["membership"],
  "m.room.join_rules": ["join_rule"],
  "m.room.history_visibility": ["history_visibility"],
  "m.room.power_levels": "users users_default events events_default state_default invite kick ban redact".split(" "),
};

/** Adds an event to its room if the rules allow it. A repeated request returns the event of the first one. */
export function send(
  store: Store,
  room: Room,
  draft: Draft,
  request: { session?: Session; transaction?: string; eventId?: string } = {},
): RoomEvent {
  const { transaction } = request;
  const device = request.session?.deviceId;
  const earlier = transaction && room.requests.get(requestKey({ ...draft, device, transaction }));
  if (earlier) return room.byId.get(earlier)!;

  const before = draft.state_key === undefined ? undefined : stateEvent(room, draft.type, draft.state_key);
  if (before?.sender === draft.sender && isDeepStrictEqual(before.content, draft.content)) return before;

  authorise(room, draft);
  checkContent(draft);
  refuseRepeatedReaction(room, draft);
  const event: RoomEvent = {
    ...draft,
    event_id: request.eventId ?? `$${randomBytes(32).toString("base64url")}`,
    room_id: room.id,
    origin_server_ts: Date.now(),
    position: store.position + 1,
    visibility: visibilityOf(room, draft),
    replaces: before?.event_id,
    device,
    transaction,
  };
  if (Buffer.byteLength(JSON.stringify(plain(event))) > MAX_EVENT_BYTES)
    throw new MatrixError(413, "M_TOO_LARGE", "event too large");

  const audience = new Set(room.joined);
  store.position++;
  store.addEvent(room, event);
  if (event.redacts) redact(store, room, event);
  for (const userId of room.joined) {
    const user = store.users.get(userId);
    if (user && userId !== event.sender && countUnread(user, room, event)) notifyPushers(user, room, event);
  }
  if (event.type === "m.room.member") {
    audience.add(event.state_key!);
    const user = store.users.get(event.state_key!);
    if (event.content.membership !== "join") user?.unread.delete(room.id);
    if (event.content.membership === "invite" && user) countUnread(user, room, event);
  }
  store.wake([...audience, room.id]);
  return event;
}

/** The history visibility that applies to a new event. The event that makes a room world-readable is itself world-readable. */
function visibilityOf(room: Room, { type, content }: Draft) {
  const now = stateEvent(room, "m.room.history_visibility")?.content.history_visibility as string | undefined;
  const opens = type === "m.room.history_visibility" && content.history_visibility === "world_readable";
  return opens ? "world_readable" : (now ?? "shared");
}

const requiredTexts: Record<string, string[] | undefined> = {
  "m.room.message": ["body", "msgtype"],
  "m.room.name": ["name"],
  "m.room.topic": ["topic"],
};

function checkContent({ type, content }: Draft) {
  JSON.stringify(content, (_key, value) => {
    if (typeof value === "number" && !Number.isSafeInteger(value))
      throw badRequest("M_BAD_JSON", Number.isInteger(value) ? "JSON integer out of range" : "Bad JSON value: float");
    return value;
  });
  for (const name of requiredTexts[type] ?? []) {
    if (!(name in content)) throw badRequest("M_UNKNOWN", `'${name}' not in content`);
    if (typeof content[name] !== "string") throw badRequest("M_UNKNOWN", `'${name}' not a string type`);
  }
}

function refuseRepeatedReaction(room: Room, draft: Draft) {
  const reaction = relation(draft as RoomEvent);
  if (reaction?.rel_type !== "m.annotation") return;
  const isRepeated = room.relations
    .get(reaction.event_id!)
    ?.some(
      (other) => other.sender === draft.sender && other.type === draft.type && relation(other)?.key === reaction.key,
    );
  if (isRepeated) throw badRequest("M_DUPLICATE_ANNOTATION", "Can't send same reaction twice");
}

function redact(store: Store, room: Room, redaction: RoomEvent) {
  const event = room.byId.get(redaction.redacts!);
  if (!event || event.type === "m.room.create") return;
  const kept = keptFields[event.type] ?? [];
  event.content = Object.fromEntries(Object.entries(event.content).filter(([name]) => kept.includes(name)));
  event.redactedBy ??= redaction.event_id;
  for (const userId of room.joined) {
    const unread = store.users.get(userId)?.unread;
    const counted = unread?.get(room.id)?.filter(({ position }) => position !== event.position);
    if (counted) unread!.set(room.id, counted);
  }
}

const plain = ({ type, sender, content, state_key, origin_server_ts, event_id, redacts }: RoomEvent) => ({
  type,
  sender,
  content,
  state_key,
  origin_server_ts,
  event_id,
  redacts,
});

/** An event in the format for clients. */
export function clientEvent(room: Room, event: RoomEvent, reader?: Session, withRelations = false): Content {
  const age = Date.now() - event.origin_server_ts;
  const unsigned: Content = { age };
  if (event.transaction && reader?.userId === event.sender && reader.deviceId === event.device)
    unsigned.transaction_id = event.transaction;
  const before = event.replaces && room.byId.get(event.replaces);
  if (before) {
    unsigned.prev_content = before.content;
    unsigned.prev_sender = before.sender;
    unsigned.replaces_state = before.event_id;
  }
  const redaction = event.redactedBy && room.byId.get(event.redactedBy);
  if (redaction) {
    unsigned.redacted_because = { ...clientEvent(room, redaction), room_id: room.id };
    unsigned.redacted_by = redaction.event_id;
  }
  const relations = withRelations && !redaction && bundledRelations(room, event);
  if (relations) unsigned["m.relations"] = relations;
  return { ...plain(event), unsigned };
}

function bundledRelations(room: Room, event: RoomEvent) {
  const related = (type: string) =>
    (room.relations.get(event.event_id) ?? []).filter((other) => relation(other)?.rel_type === type);
  const edit = related("m.replace")
    .filter((other) => other.sender === event.sender && other.type === event.type)
    .at(-1);
  const references = related("m.reference").map(({ event_id }) => ({ event_id }));
  if (!edit && !references.length) return undefined;
  return {
    ...(edit && { "m.replace": { ...clientEvent(room, edit), room_id: room.id } }),
    ...(references.length && { "m.reference": { chunk: references } }),
  };
}
