import { serverNow, whenConnected } from "#entities/chat/matrix/index";
import { resizeAvatarImage } from "#shared/lib/media/avatarImage";
import { matrixIdLocalPart } from "#entities/chat/identifiers";
import { createRoomOpener } from "../conversation/openRoom";
import { addRoom } from "../rooms/writeRooms";
import { refreshRooms } from "../rooms/refreshRooms";
import type { ChatState } from "../state";
import { invitePeople, expectedMembers } from "./groupInvitations";
import { deleteChat } from "./leavingRooms";

export interface NewGroup {
  name: string;
  picture?: Blob;
  /** Chain addresses, without the own one. */
  people: readonly string[];
  /** Identifies the group: a second attempt to create it has the same key, and finds the room of the first. */
  idempotencyKey: string;
  /** An earlier attempt has failed, though the server may have created the group. */
  isRetry?: boolean;
}

/** Where the room's creation event has the idempotency key. */
const KEY_FIELD = "m.merelin.mark";

/**
 * Every member may publish encryption keys ("m.room.encryption"), without which nobody can write. Administrators have level 50,
 * and may do everything but close the room.
 */
const POWER_LEVELS = {
  users_default: 0,
  events_default: 0,
  state_default: 50,
  kick: 50,
  ban: 50,
  invite: 0,
  redact: 50,
  events: { "m.room.encryption": 0, "m.room.server_acl": 100, "m.room.tombstone": 100 },
};

async function findCreated({ service }: ChatState, idempotencyKey: string): Promise<string[]> {
  const client = service.client!;
  const created: string[] = [];
  for (const id of (await client.getJoinedRooms()).joined_rooms) {
    const known = service.getRoom(id)?.currentState.getStateEvents("m.room.create", "")?.getContent();
    const creation = known ?? (await client.getStateEvent(id, "m.room.create", ""));
    if (creation[KEY_FIELD] === idempotencyKey) created.push(id);
  }
  return created;
}

/** After a lost connection, the browser itself may repeat the request, and the server creates two groups. */
async function leaveDuplicates(state: ChatState, idempotencyKey: string, roomId: string): Promise<void> {
  try {
    for (const id of await findCreated(state, idempotencyKey)) if (id !== roomId) await deleteChat(state, id);
  } catch (error) {
    console.warn("[chat-store] a new group may exist twice:", error);
  }
}

/**
 * Creates a private group, opens it and resolves to its id. People are invited afterwards: servers reject many invitations
 * at once, and one rejected invitation would fail the whole request, although the room exists.
 */
export async function createGroup(state: ChatState, group: NewGroup): Promise<string> {
  const { name, picture, people, idempotencyKey, isRetry } = group;
  const { service } = state;
  const open = createRoomOpener(state);
  await whenConnected(service, state.closeSignal);
  const url = picture && (await service.uploadContentMxc(await resizeAvatarImage(picture)));
  const ownId = service.getUserId() ?? "";
  const appearance = [
    { type: "m.room.name", state_key: "", content: { name } },
    ...(url ? [{ type: "m.room.avatar", state_key: "", content: { url } }] : []),
  ];
  const request = {
    visibility: "private" as never, // the enum would need an import of the library at run time
    creation_content: { [KEY_FIELD]: idempotencyKey },
    initial_state: [{ type: "m.set.encrypted", state_key: "", content: { encrypted: true } }, ...appearance],
    power_level_content_override: { users: { [ownId]: 100 }, ...POWER_LEVELS },
  };
  const [created] = isRetry ? await findCreated(state, idempotencyKey) : [];
  if (created) for (const { type, content } of appearance) await service.sendStateEvent(created, type, content);
  const id = created ?? (await service.createRoom(request)).room_id;
  void leaveDuplicates(state, idempotencyKey, id);
  await invitePeople(state, id, people);
  await addRoom(state, {
    id,
    name,
    avatar: (url && service.mxcToHttp(url)) || undefined,
    isGroup: true,
    members: [matrixIdLocalPart(ownId), ...expectedMembers(state, id)],
    membership: "join",
    unreadCount: 0,
    updatedAt: serverNow(),
  });
  open(id);
  refreshRooms(state);
  return id;
}
