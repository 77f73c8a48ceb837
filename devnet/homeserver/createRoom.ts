import { randomBytes } from "node:crypto";
import { memberContent } from "./accounts.ts";
import { badRequest, forbidden } from "./errors.ts";
import { newRoom, stateEvent, type Content, type Room } from "./room.ts";
import type { Call } from "./routing.ts";
import { validatePowerLevels, isUserId } from "./rules.ts";
import { clientEvent, send } from "./send.ts";
import type { Store } from "./store.ts";

interface InitialState {
  type: string;
  state_key?: string;
  content: Content;
}

interface CreateRoomOptions {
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

function checkOptions(store: Store, { invite: userIds = [], room_alias_name: aliasName }: CreateRoomOptions) {
  for (const userId of userIds) checkUserId(store, userId);
  if (userIds.length > (store.settings.invitationsPerRoom || Infinity))
    throw badRequest("M_UNKNOWN", "Cannot invite so many users at once");
  if (aliasName?.includes(":")) throw badRequest("M_UNKNOWN", "':' is not permitted in the alias name");
}

export function createRoom({ store, session, body }: Call) {
  const options = body as CreateRoomOptions;
  const version = options.room_version ?? store.settings.defaultRoomVersion;
  if (!["10", "11", "12"].includes(version))
    throw badRequest("M_UNSUPPORTED_ROOM_VERSION", "Your homeserver does not support this room version");
  checkOptions(store, options);
  const alias = options.room_alias_name && `#${options.room_alias_name}:${store.name}`;
  if (alias && store.aliases.has(alias)) throw badRequest("M_ROOM_IN_USE", "Room alias already taken");

  const isVersion12 = version === "12";
  const createId = randomBytes(32).toString("base64url");
  const room = newRoom(isVersion12 ? `!${createId}` : `!${randomLetters()}:${store.name}`, version);
  const sender = session.userId;
  const put = (type: string, content: Content, key = "", eventId?: string) =>
    send(store, room, { type, sender, state_key: key, content }, { session, eventId });
  try {
    const creator = version === "10" ? { creator: sender } : {};
    const others =
      isVersion12 && invitedCreators(options).length ? { additional_creators: invitedCreators(options) } : {};
    put(
      "m.room.create",
      { ...options.creation_content, ...creator, ...others, room_version: version },
      "",
      `$${createId}`,
    );
    put("m.room.member", memberContent(store.users.get(sender), "join"), sender);
    put("m.room.power_levels", firstPowerLevels(room, sender, options));
    if (alias) put("m.room.canonical_alias", { alias });
    for (const { type, state_key, content } of [...presetState(options), ...(options.initial_state ?? [])])
      put(type, content, state_key);
    if (options.name) put("m.room.name", { name: options.name });
    if (options.topic) put("m.room.topic", { topic: options.topic });
    for (const userId of options.invite ?? []) invite(store, room, sender, userId, options.is_direct);
  } catch (error) {
    for (const rooms of store.roomsOf.values()) rooms.delete(room);
    throw error;
  }
  store.rooms.set(room.id, room);
  if (alias) store.aliases.set(alias, { roomId: room.id, creator: sender });
  store.wake([sender, ...(options.invite ?? [])]);
  return { room_id: room.id };
}

function firstPowerLevels(room: Room, sender: string, options: CreateRoomOptions) {
  const override = options.power_level_content_override ?? {};
  const isVersion12 = room.version === "12"; // the creators are above all power levels
  if (!isVersion12 && override.users && !(sender in (override.users as object)))
    throw badRequest("M_UNKNOWN", `Not a valid power_level_content_override: 'users' did not contain ${sender}`);
  const content = {
    users: Object.fromEntries(
      (isVersion12 ? [] : [sender, ...invitedCreators(options)]).map((userId) => [userId, 100]),
    ),
    users_default: 0,
    events: {
      "m.room.name": 50,
      "m.room.avatar": 50,
      "m.room.canonical_alias": 50,
      "m.room.power_levels": 100,
      "m.room.history_visibility": 100,
      "m.room.encryption": 100,
      "m.room.server_acl": 100,
      "m.room.tombstone": isVersion12 ? 150 : 100,
    },
    events_default: 0,
    state_default: 50,
    ban: 50,
    kick: 50,
    redact: 50,
    invite: presetOf(options) === "public_chat" ? 50 : 0,
    historical: 100,
    ...override, // replaces whole fields, also `events`
  };
  validatePowerLevels(room, content);
  return content;
}

/** Invited users who get the same rights as the creator. */
const invitedCreators = (options: CreateRoomOptions) =>
  presetOf(options) === "trusted_private_chat" ? (options.invite ?? []) : [];

const presetOf = ({ preset, visibility }: CreateRoomOptions) =>
  preset ?? (visibility === "public" ? "public_chat" : "private_chat");

function presetState(options: CreateRoomOptions): InitialState[] {
  const open = presetOf(options) === "public_chat";
  const preset = [
    { type: "m.room.join_rules", content: { join_rule: open ? "public" : "invite" } },
    { type: "m.room.history_visibility", content: { history_visibility: "shared" } },
    ...(open ? [] : [{ type: "m.room.guest_access", content: { guest_access: "can_join" } }]),
  ];
  return preset.filter(({ type }) => !options.initial_state?.some((wish) => wish.type === type));
}

function checkUserId(store: Store, userId: string) {
  if (!isUserId(userId)) throw badRequest("M_UNKNOWN", `Invalid user_id: ${userId}`);
  const server = userId.slice(userId.indexOf(":") + 1);
  if (server !== store.name) throw forbidden(`Federation denied with ${server}.`);
}

/** Invites a user. `direct` marks the room as a direct chat. */
export function invite(store: Store, room: Room, sender: string, userId: string, direct?: boolean, reason?: unknown) {
  checkUserId(store, userId);
  const content = memberContent(store.users.get(userId), "invite");
  if (direct) content.is_direct = true;
  if (reason) content.reason = reason;
  send(store, room, { type: "m.room.member", sender, state_key: userId, content });
  store.users.get(userId)?.forgotten.delete(room.id);
}

/** The part of the room's state that an invited user can see. */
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
