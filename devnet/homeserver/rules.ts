/** The authorisation rules of room versions 10 to 12: which users may send which events. */
import { badRequest, forbidden, MatrixError, notFound } from "./errors.ts";
import { membership, stateEvent, type Content, type Room, type RoomEvent } from "./room.ts";

/**
 * The part of an event that the rules look at, before it has an id or a position.
 */
export type Draft = Pick<RoomEvent, "type" | "sender" | "content" | "state_key" | "redacts">;

type Levels = Record<string, number>;

/**
 * Each field may be absent. The functions that read a level supply the default, and these defaults
 * differ from field to field.
 */
interface PowerLevels {
  users?: Levels;
  events?: Levels;
  notifications?: Levels;
  users_default?: number;
  events_default?: number;
  state_default?: number;
  invite?: number;
  kick?: number;
  ban?: number;
  redact?: number;
}

export const isUserId = (text: string) => /^@[^:]+:.+$/.test(text);

const powerLevels = (room: Room) => stateEvent(room, "m.room.power_levels")?.content as PowerLevels | undefined;

/** From room version 12 on, the creators have more power than any level can give. */
function creators(room: Room): string[] {
  const create = stateEvent(room, "m.room.create");
  // In other versions the list is empty, so creators there have no power beyond their level.
  if (room.version !== "12" || !create) return [];
  return [create.sender, ...((create.content.additional_creators as string[] | undefined) ?? [])];
}

/**
 * Without a power levels event, the room's creator has 100 and everyone else 0. With one, the
 * user's own entry wins over `users_default`, even if it is 0: an entry of 0 beside a default of
 * 10 gives 0.
 */
export function userLevel(room: Room, userId: string): number {
  if (creators(room).includes(userId)) return Infinity;
  const levels = powerLevels(room);
  if (!levels) return stateEvent(room, "m.room.create")?.sender === userId ? 100 : 0;
  return levels.users?.[userId] ?? levels.users_default ?? 0;
}

/** The power level that an action needs. */
function actionLevel(room: Room, action: "invite" | "kick" | "ban" | "redact") {
  return powerLevels(room)?.[action] ?? (action === "invite" ? 0 : 50);
}

export const mentionLevel = (room: Room) => powerLevels(room)?.notifications?.room ?? 50;

export function eventLevel(room: Room, type: string, isState: boolean) {
  const levels = powerLevels(room);
  // Before the first power levels event, any member may send any type. Once there is one, a type
  // without an entry needs 50 as state and 0 as a message, unless the event sets other defaults.
  if (!levels) return 0;
  const defaultLevel = isState ? (levels.state_default ?? 50) : (levels.events_default ?? 0);
  return levels.events?.[type] ?? defaultLevel;
}

/** Throws unless the sender may send the event now. */
export function authorise(room: Room, event: Draft) {
  const { type, sender, state_key } = event;
  if (type === "m.room.create") return;
  // Handled before the membership check below, since a user who joins or declines an invite is not
  // a joined member yet.
  if (type === "m.room.member") return authoriseMembership(room, event);
  if (membership(room, sender) !== "join") throw forbidden(`User ${sender} not in room ${room.id}`);
  const level = userLevel(room, sender);
  const sendLevel = eventLevel(room, type, state_key !== undefined);
  if (level < sendLevel)
    throw forbidden(
      `You don't have permission to post that to the room. user_level (${level}) < send_level (${sendLevel})`,
    );
  // A state key that starts with `@` is reserved for that user, whatever the sender's level.
  // Messages have no state key and pass.
  if (state_key?.startsWith("@") && state_key !== sender) throw forbidden("You are not allowed to set others state");
  if (type === "m.call.invite" && stateEvent(room, "m.room.join_rules")?.content.join_rule === "public")
    throw forbidden("Call invites are not allowed in public rooms.");
  if (type === "m.room.power_levels") authorisePowerLevels(room, sender, event.content);
  // A sender with the redact level skips the lookup, so the target may even be unknown. Others can
  // redact just their own events, which requires finding the target.
  if (type === "m.room.redaction" && level < actionLevel(room, "redact")) {
    const target = room.byId.get(event.redacts ?? "");
    if (!target) throw notFound(`Could not find event ${event.redacts}`);
    if (target.sender !== sender) throw forbidden("You don't have permission to redact events");
  }
}

function authoriseMembership(room: Room, { sender, state_key: target = "", content }: Draft) {
  const now = membership(room, target);
  const level = userLevel(room, sender);
  // Strictly greater, so two users at 100 cannot kick or ban each other. Neither can two creators
  // in version 12, as Infinity is not greater than Infinity.
  const outranks = level > userLevel(room, target);
  const badState = (message: string) => new MatrixError(403, "M_BAD_STATE", message);
  const self = sender === target;
  if (!self && membership(room, sender) !== "join") throw forbidden(`${sender} not in room ${room.id}.`);

  switch (content.membership) {
    case "join":
      if (!self) throw forbidden("Cannot force another user to join.");
      if (now === "ban") throw badState("Cannot join user who was banned");
      // A joined user may send "join" again, which is how a changed profile gets into the member
      // event.
      if (now === "join" || now === "invite" || room.events.length === 1) return; // the creator comes first
      if (stateEvent(room, "m.room.join_rules")?.content.join_rule === "public") return;
      throw forbidden("You are not invited to this room.");
    case "invite":
      if (now === "ban") throw badState("Cannot invite user who was banned");
      if (now === "join") throw forbidden(`${target} is already in the room.`);
      if (level < actionLevel(room, "invite")) throw forbidden("You don't have permission to invite users");
      return;
    case "leave":
      if (self && (now === "join" || now === "invite")) return;
      if (self) throw forbidden(`${sender} not in room ${room.id}.`);
      if (now === "ban" && level < actionLevel(room, "ban")) throw forbidden(`You cannot unban user ${target}.`);
      // Lifting a ban takes the ban level but no higher rank than the target. Removing anyone else
      // takes both the kick level and a higher rank.
      if (now === "ban" || (level >= actionLevel(room, "kick") && outranks)) return;
      throw forbidden(`You cannot kick user ${target}.`);
    case "ban":
      // The target's present membership does not matter, so a user can be banned before ever
      // joining. Nobody can ban themselves, as no one outranks themselves.
      if (level >= actionLevel(room, "ban") && outranks) return;
      throw forbidden("You don't have permission to ban");
    default:
      throw badRequest("M_BAD_JSON", "Unknown membership");
  }
}

const actions = ["users_default", "events_default", "state_default", "invite", "kick", "ban", "redact"] as const;

function authorisePowerLevels(room: Room, sender: string, content: Content) {
  const next = validatePowerLevels(room, content);
  const now = powerLevels(room);
  // The first power levels event has nothing to be compared with, so valid content is enough.
  if (!now) return;
  const ownLevel = userLevel(room, sender);
  // Goes through the names of both sides, so added and removed entries count as changes. Unchanged
  // entries drop out, which lets a sender resend levels above their own as long as they stay the
  // same.
  const changes = (before: Levels = {}, after: Levels = {}) =>
    [...new Set([...Object.keys(before), ...Object.keys(after)])]
      .filter((name) => before[name] !== after[name])
      .map((name) => ({ name, before: before[name], after: after[name] }));
  const actionLevels = (levels: PowerLevels) =>
    Object.fromEntries(actions.filter((name) => levels[name] !== undefined).map((name) => [name, levels[name]!]));

  const users = changes(now.users, next.users);
  const others = [
    ...changes(actionLevels(now), actionLevels(next)),
    ...changes(now.events, next.events),
    ...changes(now.notifications, next.notifications),
  ];
  // Someone at the sender's own level can be neither lowered nor raised. The sender's own entry is
  // exempt, so stepping down is possible.
  for (const { name, before } of users)
    if (before === ownLevel && name !== sender)
      throw forbidden("You don't have permission to remove ops level equal to your own");
  // A missing entry counts as 0. A sender at 50 may raise a user from 0 to 50 but not to 75, and
  // may not remove an event entry of 100, because its old value is above 50.
  for (const { before = 0, after = 0 } of [...users, ...others])
    if (before > ownLevel || after > ownLevel)
      throw forbidden("You don't have permission to add ops level greater than your own");
}

/** Throws unless the content is valid. */
export function validatePowerLevels(room: Room, content: Content): PowerLevels {
  const { users = {}, events = {}, notifications = {} } = content as PowerLevels;
  // Merged for the integer check alone; the content is returned as it came. A level given as the
  // text "50" is refused.
  const levels = { ...users, ...events, ...notifications };
  for (const action of actions) if (content[action] !== undefined) levels[action] = content[action] as number;
  for (const [name, level] of Object.entries(levels))
    if (!Number.isSafeInteger(level)) throw badRequest("M_BAD_JSON", `"${name}": ${level} is not of type 'integer'`);
  for (const userId of Object.keys(users))
    if (!isUserId(userId)) throw badRequest("M_UNKNOWN", `Not a valid user_id: ${userId}`);
  // Creators already have infinite power in version 12, so an entry for them could have no effect.
  // In other versions this loop has nothing to go through.
  for (const creator of creators(room))
    if (creator in users) throw badRequest("M_UNKNOWN", `Creator user ${creator} must not appear in content.users`);
  return content as PowerLevels;
}
