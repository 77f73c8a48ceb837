import { randomBytes } from "node:crypto";
import { memberContent } from "./accounts.ts";
import { badRequest, forbidden } from "./errors.ts";
import { newRoom, stateEvent, type Content, type Room } from "./room.ts";
import type { Call } from "./routing.ts";
import { checkedPowerLevels, isUserId } from "./rules.ts";
import { clientEvent, send } from "./send.ts";
import type { World } from "./world.ts";

interface InitialState {
  type: string;
  state_key?: string;
  content: Content;
}

interface Wishes {
  preset?: string;
  visibility?: string;
  room_version?: string;
  name?: string;
  topic?: string;
  room_alias_name?: string;
  is_direct?: boolean;
  invite?: string[];
  initial_state?: InitialState[];
  creation_content?: Content;
  power_level_content_override?: Content;
}

const randomLetters = () =>
  [...randomBytes(18)].map((byte) => String.fromCharCode((byte % 2 ? 65 : 97) + (byte % 26))).join("");

export function createRoom({ world, session, body }: Call) {
  const wishes = body as Wishes;
  const version = wishes.room_version ?? world.settings.defaultRoomVersion;
  if (!["10", "11", "12"].includes(version))
    throw badRequest("M_UNSUPPORTED_ROOM_VERSION", "Your homeserver does not support this room version");
  for (const userId of wishes.invite ?? []) checkUserId(world, userId);
  if ((wishes.invite ?? []).length > (world.settings.invitationsPerRoom || Infinity))
    throw badRequest("M_UNKNOWN", "Cannot invite so many users at once");
  if (wishes.room_alias_name?.includes(":")) throw badRequest("M_UNKNOWN", "':' is not permitted in the alias name");
  const alias = wishes.room_alias_name && `#${wishes.room_alias_name}:${world.name}`;
  if (alias && world.aliases.has(alias)) throw badRequest("M_ROOM_IN_USE", "Room alias already taken");

  const own = version === "12";
  const createId = randomBytes(32).toString("base64url");
  const room = newRoom(own ? `!${createId}` : `!${randomLetters()}:${world.name}`, version);
  const sender = session.userId;
  const put = (type: string, content: Content, key = "", eventId?: string) =>
    send(world, room, { type, sender, state_key: key, content }, { session, eventId });
  try {
    const creator = version === "10" ? { creator: sender } : {};
    const others = own && equals(wishes).length ? { additional_creators: equals(wishes) } : {};
    put(
      "m.room.create",
      { ...wishes.creation_content, ...creator, ...others, room_version: version },
      "",
      `$${createId}`,
    );
    put("m.room.member", memberContent(world.users.get(sender), "join"), sender);
    put("m.room.power_levels", firstPowerLevels(room, sender, wishes));
    if (alias) put("m.room.canonical_alias", { alias });
    for (const { type, state_key, content } of [...presetState(wishes), ...(wishes.initial_state ?? [])])
      put(type, content, state_key);
    if (wishes.name) put("m.room.name", { name: wishes.name });
    if (wishes.topic) put("m.room.topic", { topic: wishes.topic });
    for (const userId of wishes.invite ?? []) invite(world, room, sender, userId, wishes.is_direct);
  } catch (error) {
    for (const rooms of world.roomsOf.values()) rooms.delete(room);
    throw error;
  }
  world.rooms.set(room.id, room);
  if (alias) world.aliases.set(alias, { roomId: room.id, creator: sender });
  world.wake([sender, ...(wishes.invite ?? [])]);
  return { room_id: room.id };
}

function firstPowerLevels(room: Room, sender: string, wishes: Wishes) {
  const override = wishes.power_level_content_override ?? {};
  const above = room.version === "12";
  if (!above && override.users && !(sender in (override.users as object)))
    throw badRequest("M_UNKNOWN", `Not a valid power_level_content_override: 'users' did not contain ${sender}`);
  const content = {
    users: Object.fromEntries((above ? [] : [sender, ...equals(wishes)]).map((userId) => [userId, 100])),
    users_default: 0,
    events: {
      "m.room.name": 50,
      "m.room.avatar": 50,
      "m.room.canonical_alias": 50,
      "m.room.power_levels": 100,
      "m.room.history_visibility": 100,
      "m.room.encryption": 100,
      "m.room.server_acl": 100,
      "m.room.tombstone": above ? 150 : 100,
    },
    events_default: 0,
    state_default: 50,
    ban: 50,
    kick: 50,
    redact: 50,
    invite: presetOf(wishes) === "public_chat" ? 50 : 0,
    historical: 100,
    ...override, // each given member replaces the whole of ours, `events` too
  };
  checkedPowerLevels(room, content);
  return content;
}

/** Who is invited as the creator's equal. */
const equals = (wishes: Wishes) => (presetOf(wishes) === "trusted_private_chat" ? (wishes.invite ?? []) : []);

const presetOf = ({ preset, visibility }: Wishes) =>
  preset ?? (visibility === "public" ? "public_chat" : "private_chat");

function presetState(wishes: Wishes): InitialState[] {
  const open = presetOf(wishes) === "public_chat";
  const preset = [
    { type: "m.room.join_rules", content: { join_rule: open ? "public" : "invite" } },
    { type: "m.room.history_visibility", content: { history_visibility: "shared" } },
    ...(open ? [] : [{ type: "m.room.guest_access", content: { guest_access: "can_join" } }]),
  ];
  return preset.filter(({ type }) => !wishes.initial_state?.some((wish) => wish.type === type));
}

function checkUserId(world: World, userId: string) {
  if (!isUserId(userId)) throw badRequest("M_UNKNOWN", `Invalid user_id: ${userId}`);
  const server = userId.slice(userId.indexOf(":") + 1);
  if (server !== world.name) throw forbidden(`Federation denied with ${server}.`);
}

/** Invites; the invitation carries what the invited person needs to see of the room. */
export function invite(world: World, room: Room, sender: string, userId: string, direct?: boolean, reason?: unknown) {
  checkUserId(world, userId);
  const content = memberContent(world.users.get(userId), "invite");
  if (direct) content.is_direct = true;
  if (reason) content.reason = reason;
  send(world, room, { type: "m.room.member", sender, state_key: userId, content });
  world.users.get(userId)?.forgotten.delete(room.id);
}

/** The state that an invitation shows, stripped to what it says. */
export function inviteState(room: Room, userId: string) {
  const own = stateEvent(room, "m.room.member", userId)!;
  const shown = ["create", "join_rules", "canonical_alias", "avatar", "name", "topic", "encryption"];
  const events = [
    ...shown.map((type) => stateEvent(room, `m.room.${type}`)),
    stateEvent(room, "m.room.member", own.sender),
  ];
  const stripped = events.flatMap((event) =>
    event ? [{ type: event.type, state_key: event.state_key, sender: event.sender, content: event.content }] : [],
  );
  return { events: [...stripped, clientEvent(room, own)] };
}
