/** The sync request: a long poll that returns all changes for a user since a sync token. */
import { inviteState } from "./createRoom.ts";
import { passes, readFilter, type EventFilter, type SyncFilter } from "./filter.ts";
import { shownPushRules } from "./pushRules.ts";
import { canSee, indexAfter, stateBefore, stateEvent, type Content, type Room, type RoomEvent } from "./room.ts";
import { number, route, syncToken, tokenPosition, type Call } from "./routing.ts";
import { clientEvent } from "./send.ts";
import type { AccountData, Session, User, Store } from "./store.ts";

interface SyncRequest {
  store: Store;
  user: User;
  session: Session;
  filter: SyncFilter;
  /** The position from the sync token; 0 for a full sync. */
  since: number;
  /** The name of the response field for the state after the timeline. Undefined if the client wants the state before it. */
  stateAfter?: string;
}

async function sync(call: Call) {
  const { store, session, query, closed } = call;
  const user = store.users.get(session.userId)!;
  const parameters = ["use_state_after", "org.matrix.msc4222.use_state_after"];
  const request: SyncRequest = {
    store,
    user,
    session,
    filter: readFilter(query.get("filter"), user),
    since: query.get("since") ? tokenPosition(query.get("since")!) : 0,
    stateAfter: store.settings.stateAfter
      ? parameters.find((name) => query.get(name) === "true")?.replace("use_", "")
      : undefined,
  };
  const end = Date.now() + number(query, "timeout", 0);
  for (;;) {
    const answer = changes(request);
    const left = end - Date.now();
    const empty = !answer.rooms && !answer.account_data;
    if (!request.since || !empty || left <= 0 || closed.aborted) return answer;
    await store.waitForChange(user.id, left, closed);
    call.checkSession();
  }
}

/** The room's part of the answer. Undefined if nothing in it has changed for the user. */
function roomChanges(request: SyncRequest, room: Room, member: RoomEvent): Content | undefined {
  switch (member.content.membership) {
    case "join":
      return joinedRoom(request, room);
    case "invite": {
      const isShown = member.position > request.since && !isIgnored(request.user, member);
      return isShown ? { invite_state: inviteState(room, request.user.id) } : undefined;
    }
    default:
      return shouldShowLeftRoom(request, room, member) ? leftRoom(request, room, member) : undefined;
  }
}

function changes(request: SyncRequest) {
  const { store, user, filter, since } = request;
  const rooms: Record<"join" | "invite" | "leave", Record<string, Content>> = { join: {}, invite: {}, leave: {} };
  const { rooms: wanted, not_rooms: unwanted } = filter.room ?? {};
  for (const room of store.roomsOf.get(user.id) ?? []) {
    if ((wanted && !wanted.includes(room.id)) || unwanted?.includes(room.id)) continue;
    const member = stateEvent(room, "m.room.member", user.id)!;
    const { membership } = member.content;
    const list = membership === "join" || membership === "invite" ? membership : "leave"; // also for "ban"
    const answer = roomChanges(request, room, member);
    if (answer) rooms[list][room.id] = answer;
  }
  const filled = Object.entries(rooms).filter(([, list]) => Object.keys(list).length);

  const own = newData(user.accountData, since, filter.account_data);
  if (user.pushRulesPosition > since && passes(filter.account_data, { type: "m.push_rules" }))
    own.push({ type: "m.push_rules", content: shownPushRules(user, store.settings.dropDontNotify) });
  return {
    next_batch: syncToken(store.position),
    ...(filled.length && { rooms: Object.fromEntries(filled) }),
    ...(own.length && { account_data: { events: own } }),
  };
}

/** Invitations and messages of ignored users are left out. */
export function isIgnored(user: User, { sender }: RoomEvent) {
  const list = user.accountData.get("m.ignored_user_list")?.content.ignored_users;
  return sender in ((list as Content | undefined) ?? {});
}

const newData = (data: AccountData | undefined, since: number, filter: EventFilter | undefined) =>
  [...(data ?? [])]
    .filter(([type, { position }]) => position > since && passes(filter, { type }))
    .map(([type, { content }]) => ({ type, content }));

function joinedRoom(request: SyncRequest, room: Room): Content | undefined {
  const { user, filter, since } = request;
  const isNew = joinedAt(room, user.id) > since;
  const from = isNew ? 0 : since;
  const accountData = newData(user.roomData.get(room.id), from, filter.room?.account_data);
  if (!isNew && room.position <= since && !accountData.length) return undefined;

  const { timeline, state } = timelineAndState(request, room, from, room.events.length);
  if (isNew && since) timeline.limited = true; // the client has no earlier events
  const ephemeral = ephemeralEvents(room, from).filter((event) => passes(filter.room?.ephemeral, event));
  if (!timeline.events.length && !Object.values(state)[0].events.length && !accountData.length && !ephemeral.length)
    return undefined;
  // before the first receipt, events up to the user's own join don't count as unread
  const readFrom = room.receipts.has(user.id) ? 0 : joinedAt(room, user.id);
  const unread = (user.unread.get(room.id) ?? []).filter(({ position }) => position > readFrom);
  return {
    timeline,
    ...state,
    account_data: { events: accountData },
    ephemeral: { events: ephemeral },
    unread_notifications: {
      notification_count: unread.length,
      highlight_count: unread.filter(({ highlight }) => highlight).length,
    },
    summary: {},
  };
}

/** The position at which the user last joined the room. */
function joinedAt(room: Room, userId: string) {
  let member = stateEvent(room, "m.room.member", userId)!;
  for (;;) {
    const before = member.replaces && room.byId.get(member.replaces);
    if (!before || before.content.membership !== "join") return member.position;
    member = before;
  }
}

/** The last events between `from` and `end`, and the changed state that is not among them. */
function timelineAndState({ user, session, filter, stateAfter }: SyncRequest, room: Room, from: number, end: number) {
  // a limit of 0 applies only if the client has no events of the room yet
  const limit = Math.max(filter.room?.timeline?.limit ?? 10, from ? 1 : 0);
  const first = indexAfter(room, from);
  const events: RoomEvent[] = [];
  let start = end;
  let limited = false;
  for (let index = end - 1; index >= first; index--) {
    const event = room.events[index];
    if (!canSee(room, user.id, event) || !passes(filter.room?.timeline, event)) continue;
    if (event.state_key === undefined && isIgnored(user, event)) continue;
    if (events.length === limit) {
      limited = true;
      break;
    }
    events.unshift(event);
    start = index;
  }
  const after = stateBefore(room, end);
  const before = stateBefore(room, start + 1); // after the first event, since none precedes it that needs the older state
  const stateBeforeTimeline = [...after]
    .map(([key, event]) => (events.includes(event) ? before.get(key) : event))
    .filter((event) => event && !events.includes(event)) as RoomEvent[];
  const states = (stateAfter ? [...after.values()] : stateBeforeTimeline).filter(
    (event) => event.position > from && passes(filter.room?.state, event),
  );
  const shown = (list: RoomEvent[]) => ({ events: list.map((event) => clientEvent(room, event, session, limited)) });
  return {
    timeline: { ...shown(events), limited, prev_batch: syncToken((events[0]?.position ?? room.position + 1) - 1) },
    state: { [stateAfter ?? "state"]: shown(states) },
  };
}

function ephemeralEvents(room: Room, since: number) {
  const content: Record<string, { "m.read": Content }> = {};
  for (const [userId, { event_id, ts, position }] of room.receipts)
    if (position > since) (content[event_id] ??= { "m.read": {} })["m.read"][userId] = { ts };
  const events: { type: string; content: Content }[] = [];
  if (Object.keys(content).length) events.push({ type: "m.receipt", content });
  if (room.typingPosition > since && (since || room.typing.size))
    events.push({ type: "m.typing", content: { user_ids: [...room.typing.keys()] } });
  return events;
}

/**
 * An incremental sync shows a room once after the user has left it. A full sync shows it if somebody else removed the
 * user or the filter includes left rooms, until the user forgets it.
 */
function shouldShowLeftRoom({ user, filter, since }: SyncRequest, room: Room, member: RoomEvent) {
  if (since) return member.position > since;
  return !user.forgotten.has(room.id) && (filter.room?.include_leave || member.sender !== user.id);
}

function leftRoom(request: SyncRequest, room: Room, member: RoomEvent): Content {
  const end = room.events.indexOf(member) + 1;
  const before = member.replaces && room.byId.get(member.replaces);
  const wasMember = before && before.content.membership === "join";
  const from = wasMember ? request.since : member.position - 1; // after a rejected invitation, only the rejection
  const { timeline, state } = timelineAndState(request, room, from, end);
  const { user, since, filter } = request;
  const accountData = newData(user.roomData.get(room.id), since, filter.room?.account_data);
  return { timeline, ...state, account_data: { events: accountData } };
}

export const syncRoutes = [route("GET", "/sync", sync)];
