/** Actions in rooms: joining and leaving, sending events, receipts and typing notifications. */
import { memberContent, roomData, setData } from "./accounts.ts";
import { createRoom, invite } from "./createRoom.ts";
import { badRequest, forbidden, MatrixError, notFound } from "./errors.ts";
import { membership, stateEvent, type Content, type Room } from "./room.ts";
import { findRoom, openRoute, requiredText, route, type Call } from "./routing.ts";
import { userLevel, eventLevel } from "./rules.ts";
import { clientEvent, send } from "./send.ts";

/**
 * A malformed alias is answered with 400 and a well-formed but unknown one with 404. The result is
 * the stored entry, not the room, so callers take `roomId` from it.
 */
function roomByAlias({ store }: Call, alias: string) {
  if (!/^#.+:.+$/.test(alias)) throw badRequest("M_INVALID_PARAM", "Room alias invalid");
  const found = store.aliases.get(alias);
  if (!found) throw notFound(`Room alias ${alias} not found`);
  return found;
}

/** A summary of a room for users who have not joined it. */
function summary({ store, session, params }: Call) {
  const room = store.rooms.get(params[0]);
  // Gives an empty object when the room or the state event is absent, so the values below can be
  // computed before the room itself is checked.
  const content = (type: string) => (room && stateEvent(room, type, "")?.content) ?? {};
  const { join_rule = "invite" } = content("m.room.join_rules");
  const isReadable = content("m.room.history_visibility").history_visibility === "world_readable";
  const isOpen = isReadable || join_rule === "public" || join_rule === "knock";
  // An unknown room and a closed one give the same error, so the answer does not reveal that a
  // private room exists. A user with a pending invite to a private room gets the summary; one who
  // has left it gets the 404.
  if (!room || !(isOpen || ["join", "invite"].includes(membership(room, session.userId) ?? "")))
    throw notFound("Room not found or not accessible");
  return {
    room_id: room.id,
    name: content("m.room.name").name,
    topic: content("m.room.topic").topic,
    avatar_url: content("m.room.avatar").url,
    num_joined_members: room.joined.size,
    join_rule,
    world_readable: isReadable,
    guest_can_join: false,
    membership: membership(room, session.userId),
  };
}

function join(call: Call) {
  const { store, session, params } = call;
  const { userId } = session;
  // Accepts an alias or id with a server name after a colon, or an id without one, which is `!`
  // and exactly 43 word characters or hyphens.
  if (!/^([#!].+:.+|![\w-]{43})$/.test(params[0]))
    throw badRequest("M_UNKNOWN", `${params[0]} was not legal room ID or room alias`);
  const id = params[0].startsWith("#") ? roomByAlias(call, params[0]).roomId : params[0];
  const room = store.rooms.get(id);
  // a real server can join a room without local members only through another server
  if (!room?.joined.size)
    throw new MatrixError(
      404,
      "M_UNKNOWN",
      "Can't join remote room because no servers that are in the room have been provided.",
    );
  const content = memberContent(store.users.get(userId), "join");
  // Joining twice succeeds without a second member event, so clients may repeat the request.
  if (membership(room, userId) !== "join") {
    send(store, room, { type: "m.room.member", sender: userId, state_key: userId, content }, { session });
    // Comes after `send`, so that a join that throws there leaves the room marked as forgotten.
    store.users.get(userId)!.forgotten.delete(room.id);
  }
  return { room_id: room.id };
}

const roomOf = (call: Call) => findRoom(call, call.params[0]);

function leave(call: Call) {
  const { userId } = call.session;
  // Checked before `roomOf`, which would answer an unknown room with 403 in place of this 404.
  if (!call.store.rooms.has(call.params[0])) throw new MatrixError(404, "M_UNKNOWN", "Not a known room");
  const room = roomOf(call);
  // An absent or empty reason is left out of the content altogether.
  const content: Content = { membership: "leave", ...(call.body.reason ? { reason: call.body.reason } : {}) };
  send(call.store, room, { type: "m.room.member", sender: userId, state_key: userId, content }, call);
  return {};
}

/**
 * Builds the handler for one action. Kick and unban both end as a "leave" event for the target,
 * and the authorisation rules see no difference between them. The checks on the current membership
 * therefore have to happen here: without them, a kick aimed at a banned user would lift the ban
 * for a sender with enough power.
 */
function moderate(action: "kick" | "ban" | "unban") {
  return (call: Call) => {
    const room = roomOf(call);
    const target = requiredText(call.body, "user_id");
    const now = membership(room, target);
    if (action === "kick" && now !== "join" && now !== "invite") throw forbidden("The target user is not in the room");
    if (action === "unban" && now !== "ban")
      throw new MatrixError(403, "M_BAD_STATE", `Cannot unban user who was not banned (membership=${now})`);
    const { reason } = call.body;
    const content: Content = { membership: action === "ban" ? "ban" : "leave", ...(reason ? { reason } : {}) };
    const sender = call.session.userId;
    send(call.store, room, { type: "m.room.member", sender, state_key: target, content }, call);
    return {};
  };
}

/**
 * Forgetting an unknown room succeeds without effect. A joined or invited user has to leave first;
 * a later join takes the room out of the `forgotten` set again.
 */
function forget(call: Call) {
  const { userId } = call.session;
  const room = call.store.rooms.get(call.params[0]);
  if (!room) return {};
  if (["join", "invite"].includes(membership(room, userId) ?? ""))
    throw badRequest("M_UNKNOWN", `User ${userId} in room ${room.id}`);
  call.store.users.get(userId)!.forgotten.add(room.id);
  return {};
}

function deleteAlias(call: Call) {
  const { store, session, params } = call;
  const found = store.aliases.get(params[0]);
  if (!found) throw notFound("Unknown room alias");
  const room = findRoom(call, found.roomId);
  // Whoever created the alias may delete it without being in the room. Others must be joined and
  // have the level for changing the canonical alias, which is 50 if the power levels event sets
  // neither that type nor `state_default`.
  if (found.creator !== session.userId) {
    if (membership(room, session.userId) !== "join") throw forbidden(`User ${session.userId} not in room ${room.id}`);
    if (userLevel(room, session.userId) < eventLevel(room, "m.room.canonical_alias", true))
      throw forbidden("You don't have permission to delete the alias.");
  }
  store.aliases.delete(params[0]);
  return {};
}

function putAlias(call: Call) {
  const { store, session, params, body } = call;
  const room = findRoom(call, requiredText(body, "room_id"));
  // The alias has to end with this server's own name, as the store answers for no other server's
  // aliases.
  if (!params[0].startsWith("#") || !params[0].endsWith(`:${store.name}`))
    throw badRequest("M_INVALID_PARAM", "Room alias must be local");
  // An alias that is taken gives 409 before membership is looked at, and an existing entry is
  // never overwritten, so its creator keeps the right to delete it.
  if (store.aliases.has(params[0])) throw new MatrixError(409, "M_UNKNOWN", `Room alias ${params[0]} already exists`);
  if (membership(room, session.userId) !== "join") throw forbidden(`User ${session.userId} not in room ${room.id}`);
  store.aliases.set(params[0], { roomId: room.id, creator: session.userId });
  return {};
}

function sendMessage(call: Call) {
  const [, type, transaction] = call.params;
  const { store, session, body } = call;
  // The target id is copied from the content to the event itself, because `authorise` and
  // `requestKey` read it there. A redaction without a text `redacts` is refused before anything is
  // sent.
  const redacts = type === "m.room.redaction" ? { redacts: requiredText(body, "redacts") } : {};
  const draft = { type, sender: session.userId, content: body, ...redacts };
  return { event_id: send(store, roomOf(call), draft, { session, transaction }).event_id };
}

function redact(call: Call) {
  const [, redacts, transaction] = call.params;
  const { reason } = call.body;
  // since room version 11 the content has the event's id; older clients read it from the event itself
  const content = { ...(reason ? { reason } : {}), redacts };
  const draft = { type: "m.room.redaction", sender: call.session.userId, content, redacts };
  return { event_id: send(call.store, roomOf(call), draft, { session: call.session, transaction }).event_id };
}

function putState(call: Call) {
  // The route without a state key yields two parameters, so the key falls back to the empty
  // string, the same key that a path ending in a slash gives.
  const [, type, key = ""] = call.params;
  const room = roomOf(call);
  // `authorise` lets create events pass without a check, so this route has to refuse them itself.
  if (type === "m.room.create") throw forbidden("You cannot send m.room.create events");
  const draft = { type, sender: call.session.userId, content: call.body, state_key: key };
  return { event_id: send(call.store, room, draft, call).event_id };
}

/** Throws unless the user may read the room's state: as a member, or because the room is world-readable. */
export function checkReader(room: Room, userId: string) {
  // Uses the visibility as it is now, unlike `canSee`, which goes by the visibility when an event
  // was sent. Without such a state event, only joined users pass.
  const visibility = stateEvent(room, "m.room.history_visibility")?.content.history_visibility;
  if (membership(room, userId) !== "join" && visibility !== "world_readable")
    throw forbidden(`User ${userId} not in room ${room.id}, and room previews are disabled`);
}

function getState(call: Call) {
  const [, type, key = ""] = call.params;
  const room = roomOf(call);
  checkReader(room, call.session.userId);
  // Without a type the answer is a list of full events; with one, it is just the content of the
  // single matching event.
  if (type === undefined) return [...room.state.values()].map((event) => withRoom(room, event, call));
  const found = stateEvent(room, type, key);
  if (!found) throw notFound("Event not found.");
  return found.content;
}

const withRoom = (room: Room, event: Parameters<typeof clientEvent>[1], { session }: Call) => ({
  ...clientEvent(room, event, session, true),
  room_id: room.id,
});

function members(call: Call) {
  const room = roomOf(call);
  checkReader(room, call.session.userId);
  // State keeps the last member event of each user, so this list also has those who were invited,
  // left or were banned. `joinedMembers` gives the joined ones alone.
  const events = [...room.state.values()].filter(({ type }) => type === "m.room.member");
  return { chunk: events.map((event) => withRoom(room, event, call)) };
}

function joinedMembers(call: Call) {
  const room = roomOf(call);
  checkReader(room, call.session.userId);
  const profile = (userId: string) => {
    // The event must exist: `addEvent` puts a user in `joined` only together with a member event
    // in the state.
    const { displayname, avatar_url } = stateEvent(room, "m.room.member", userId)!.content;
    return { display_name: displayname ?? null, avatar_url: avatar_url ?? null };
  };
  return { joined: Object.fromEntries([...room.joined].map((userId) => [userId, profile(userId)])) };
}

/** Moves the private read marker (`fullyRead`), the public receipt (`read`), or both, but never backwards. */
function markRead(call: Call, marks: { fullyRead?: unknown; read?: unknown }) {
  const { store, session } = call;
  const { userId } = session;
  const room = roomOf(call);
  if (membership(room, userId) !== "join") return {};
  // A mark that was not given becomes the text "undefined", which matches no event id, so its part
  // below is skipped. An unknown `fullyRead` id is an error, whereas an unknown `read` id is
  // ignored.
  const [fullyRead, read] = [marks.fullyRead, marks.read].map((id) => room.byId.get(String(id)));
  if (marks.fullyRead && !fullyRead)
    throw new MatrixError(404, "M_UNKNOWN", `Could not find event ${marks.fullyRead} in room ${room.id}`);
  const user = store.users.get(userId)!;
  if (fullyRead) {
    const data = roomData(user, room.id);
    const before = room.byId.get(data.get("m.fully_read")?.content.event_id as string);
    // Compares places in the event order. With the marker at position 12, a request for the event
    // at 9 changes nothing.
    if (!before || before.position < fullyRead.position)
      setData(store, user, data, "m.fully_read", { event_id: fullyRead.event_id });
  }
  const before = room.byId.get(room.receipts.get(userId)?.event_id ?? "");
  if (read && (!before || before.position < read.position)) {
    // The receipt is a change of its own and takes the next position on the server. This is not
    // the position of the event that was read, which the filter below needs.
    room.position = ++store.position;
    room.receipts.set(userId, { event_id: read.event_id, ts: Date.now(), position: room.position });
    // Keeps what came after the event that was read: of entries at 5, 8 and 11, reading the event
    // at 8 leaves the one at 11.
    const unread = (user.unread.get(room.id) ?? []).filter(({ position }) => position > read.position);
    user.unread.set(room.id, unread);
    // Comes last, so that whoever is woken finds the receipt and the shorter unread list in place.
    store.wake(room.joined);
  }
  return {};
}

function typing(call: Call) {
  const { store, session, body, params } = call;
  const { userId } = session;
  const room = roomOf(call);
  if (params[1] !== userId) throw badRequest("M_FORBIDDEN", "Cannot set another user's typing state");
  if (membership(room, userId) !== "join") throw forbidden(`User ${userId} not in room ${room.id}`);
  if (typeof body.typing !== "boolean") throw badRequest("M_BAD_JSON", "typing must be true or false");
  const wasTyping = room.typing.has(userId);
  // Gives both fields the same new position. Receipts and events move `room.position` alone, so
  // `typingPosition` still tells when the typing users last changed.
  const changed = () => {
    room.typingPosition = room.position = ++store.position;
    store.wake(room.joined);
  };
  // The old timer has to be cancelled, or it would fire later and remove the entry that a newer
  // request has set.
  clearTimeout(room.typing.get(userId));
  room.typing.delete(userId);
  if (body.typing) {
    const end = () => {
      room.typing.delete(userId);
      changed();
    };
    // The entry expires after 30 seconds if the client names no timeout. `unref` keeps a pending
    // timer from holding the process open.
    room.typing.set(userId, setTimeout(end, Number(body.timeout ?? 30_000)).unref());
  }
  // Only a switch between typing and not typing is announced. A client that renews its typing
  // state restarts the timer without a new position or a wake-up.
  if (wasTyping !== room.typing.has(userId)) changed();
  return {};
}

/**
 * A `*` stands for exactly one part of the path, so the state routes are listed once for each
 * number of parts. Handlers read `params` by index, which ties the order of the stars to their
 * code.
 */
export const roomRoutes = [
  route("POST", "/createRoom", createRoom),
  route("POST", "/join/*", join),
  route("POST", "/rooms/*/join", join),
  route("POST", "/rooms/*/invite", (call) => {
    const { store, session, body } = call;
    invite(store, roomOf(call), session.userId, requiredText(body, "user_id"), false, body.reason);
    return {};
  }),
  route("POST", "/rooms/*/leave", leave),
  route("POST", "/rooms/*/kick", moderate("kick")),
  route("POST", "/rooms/*/ban", moderate("ban")),
  route("POST", "/rooms/*/unban", moderate("unban")),
  route("POST", "/rooms/*/forget", forget),
  openRoute("GET", "/directory/room/*", (call) => ({
    room_id: roomByAlias(call, call.params[0]).roomId,
    servers: [call.store.name],
  })),
  route("GET", "/_matrix/client/unstable/im.nheko.summary/summary/*", summary),
  route("PUT", "/directory/room/*", putAlias),
  route("DELETE", "/directory/room/*", deleteAlias),
  route("GET", "/joined_rooms", ({ store, session }) => {
    // Filters by current membership, so a room that is still in `roomsOf` after the user has left
    // is not listed.
    const rooms = [...(store.roomsOf.get(session.userId) ?? [])].filter((room) => room.joined.has(session.userId));
    return { joined_rooms: rooms.map(({ id }) => id) };
  }),
  route("PUT", "/rooms/*/send/*/*", sendMessage),
  route("PUT", "/rooms/*/redact/*/*", redact),
  route("GET", "/rooms/*/state", getState),
  route("GET", "/rooms/*/state/*", getState),
  route("GET", "/rooms/*/state/*/*", getState),
  route("PUT", "/rooms/*/state/*", putState),
  route("PUT", "/rooms/*/state/*/*", putState),
  route("GET", "/rooms/*/members", members),
  route("GET", "/rooms/*/joined_members", joinedMembers),
  route("POST", "/rooms/*/read_markers", (call) =>
    markRead(call, { fullyRead: call.body["m.fully_read"], read: call.body["m.read"] }),
  ),
  route("POST", "/rooms/*/receipt/m.read/*", (call) => markRead(call, { read: call.params[1] })),
  route("PUT", "/rooms/*/typing/*", typing),
];
