/** The sync: everything that is new for a person since a token. */
import { inviteState } from "./createRoom.ts";
import { passes, readFilter, type EventFilter, type SyncFilter } from "./filter.ts";
import { shownPushRules } from "./pushRules.ts";
import { canSee, indexAfter, stateBefore, stateEvent, type Content, type Room, type RoomEvent } from "./room.ts";
import { number, route, syncToken, tokenPosition, type Call } from "./routing.ts";
import { clientEvent } from "./send.ts";
import type { AccountData, Session, User, World } from "./world.ts";

interface Question {
  world: World;
  user: User;
  session: Session;
  filter: SyncFilter;
  /** 0 asks for everything. */
  since: number;
  /** The field for the state after the timeline, named as in the request; without one, the state before it is told. */
  stateAfter?: string;
}

async function sync(call: Call) {
  const { world, session, query, gone } = call;
  const user = world.users.get(session.userId)!;
  const wishes = ["use_state_after", "org.matrix.msc4222.use_state_after"];
  const question: Question = {
    world,
    user,
    session,
    filter: readFilter(query.get("filter"), user),
    since: query.get("since") ? tokenPosition(query.get("since")!) : 0,
    stateAfter: world.settings.stateAfter
      ? wishes.find((name) => query.get(name) === "true")?.replace("use_", "")
      : undefined,
  };
  const end = Date.now() + number(query, "timeout", 0);
  for (;;) {
    const answer = changes(question);
    const left = end - Date.now();
    const empty = !answer.rooms && !answer.account_data;
    if (!question.since || !empty || left <= 0 || gone.aborted) return answer;
    await world.change(user.id, left, gone);
    call.checkSession();
  }
}

function changes(question: Question) {
  const { world, user, filter, since } = question;
  const rooms: Record<"join" | "invite" | "leave", Record<string, Content>> = { join: {}, invite: {}, leave: {} };
  const { rooms: wanted, not_rooms: unwanted } = filter.room ?? {};
  for (const room of world.roomsOf.get(user.id) ?? []) {
    if ((wanted && !wanted.includes(room.id)) || unwanted?.includes(room.id)) continue;
    const member = stateEvent(room, "m.room.member", user.id)!;
    const { membership } = member.content;
    if (membership === "join") {
      const answer = joinedRoom(question, room);
      if (answer) rooms.join[room.id] = answer;
    } else if (membership === "invite") {
      if (member.position > since && !isIgnored(user, member))
        rooms.invite[room.id] = { invite_state: inviteState(room, user.id) };
    } else if (showsLeft(question, room, member)) rooms.leave[room.id] = leftRoom(question, room, member);
  }
  const filled = Object.entries(rooms).filter(([, list]) => Object.keys(list).length);

  const own = newData(user.accountData, since, filter.account_data);
  if (user.pushRulesPosition > since && passes(filter.account_data, { type: "m.push_rules" }))
    own.push({ type: "m.push_rules", content: shownPushRules(user, world.settings.dropDontNotify) });
  return {
    next_batch: syncToken(world.position),
    ...(filled.length && { rooms: Object.fromEntries(filled) }),
    ...(own.length && { account_data: { events: own } }),
  };
}

/** Of people on the own list, neither invitations nor messages come. */
export function isIgnored(user: User, { sender }: RoomEvent) {
  const list = user.accountData.get("m.ignored_user_list")?.content.ignored_users;
  return sender in ((list as Content | undefined) ?? {});
}

const newData = (data: AccountData | undefined, since: number, filter: EventFilter | undefined) =>
  [...(data ?? [])]
    .filter(([type, { position }]) => position > since && passes(filter, { type }))
    .map(([type, { content }]) => ({ type, content }));

function joinedRoom(question: Question, room: Room): Content | undefined {
  const { user, filter, since } = question;
  const isNew = joinedAt(room, user.id) > since;
  const from = isNew ? 0 : since;
  const accountData = newData(user.roomData.get(room.id), from, filter.room?.account_data);
  if (!isNew && room.position <= since && !accountData.length) return undefined;

  const { timeline, state } = timelineAndState(question, room, from, room.events.length);
  if (isNew && since) timeline.limited = true; // the client has nothing before it
  const ephemeral = shortLived(room, from).filter((event) => passes(filter.room?.ephemeral, event));
  if (!timeline.events.length && !Object.values(state)[0].events.length && !accountData.length && !ephemeral.length)
    return undefined;
  // an invitation counts once something older is read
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

/** The position at which the person's present stay in the room began. */
function joinedAt(room: Room, userId: string) {
  let member = stateEvent(room, "m.room.member", userId)!;
  for (;;) {
    const before = member.replaces && room.byId.get(member.replaces);
    if (!before || before.content.membership !== "join") return member.position;
    member = before;
  }
}

/** The last events after `from` and before `end`, and the state that they leave out. */
function timelineAndState({ user, session, filter, stateAfter }: Question, room: Room, from: number, end: number) {
  // "no events" is taken at its word only where there is nothing new to tell of
  const limit = Math.max(filter.room?.timeline?.limit ?? 10, from ? 1 : 0);
  const first = indexAfter(room, from);
  const events: RoomEvent[] = [];
  let start = end;
  let limited = false;
  for (let index = end - 1; index >= first && !limited; index--) {
    const event = room.events[index];
    if (!canSee(room, user.id, event) || !passes(filter.room?.timeline, event)) continue;
    if (event.state_key === undefined && isIgnored(user, event)) continue;
    limited = events.length === limit;
    if (limited) break;
    events.unshift(event);
    start = index;
  }
  const after = stateBefore(room, end);
  const before = stateBefore(room, start + 1); // with the first of the events, which the state then leaves out
  const missing = [...after]
    .map(([key, event]) => (events.includes(event) ? before.get(key) : event))
    .filter((event) => event && !events.includes(event)) as RoomEvent[];
  const states = (stateAfter ? [...after.values()] : missing).filter(
    (event) => event.position > from && passes(filter.room?.state, event),
  );
  const shown = (list: RoomEvent[]) => ({ events: list.map((event) => clientEvent(room, event, session, limited)) });
  return {
    timeline: { ...shown(events), limited, prev_batch: syncToken((events[0]?.position ?? room.position + 1) - 1) },
    state: { [stateAfter ?? "state"]: shown(states) },
  };
}

function shortLived(room: Room, since: number) {
  const content: Record<string, { "m.read": Content }> = {};
  for (const [userId, { event_id, ts, position }] of room.receipts)
    if (position > since) (content[event_id] ??= { "m.read": {} })["m.read"][userId] = { ts };
  const events: { type: string; content: Content }[] = [];
  if (Object.keys(content).length) events.push({ type: "m.receipt", content });
  if (room.typingPosition > since && (since || room.typing.size))
    events.push({ type: "m.typing", content: { user_ids: [...room.typing.keys()] } });
  return events;
}

/** A left room shows once; one from which the person was removed shows at every first sync until it is forgotten. */
function showsLeft({ user, filter, since }: Question, room: Room, member: RoomEvent) {
  if (since) return member.position > since;
  return !user.forgotten.has(room.id) && (filter.room?.include_leave || member.sender !== user.id);
}

function leftRoom(question: Question, room: Room, member: RoomEvent): Content {
  const end = room.events.indexOf(member) + 1;
  const before = member.replaces && room.byId.get(member.replaces);
  const wasMember = before && before.content.membership === "join";
  const from = wasMember ? question.since : member.position - 1; // of a refused invitation only the refusal
  const { timeline, state } = timelineAndState(question, room, from, end);
  const { user, since, filter } = question;
  const accountData = newData(user.roomData.get(room.id), since, filter.room?.account_data);
  return { timeline, ...state, account_data: { events: accountData } };
}

export const syncRoutes = [route("GET", "/sync", sync)];
