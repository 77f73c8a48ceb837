import { serverNow, whenConnected } from "#entities/chat/matrix/index";
import { resizeAvatarImage } from "#shared/lib/media/avatarImage";
import { matrixIdLocalPart } from "#entities/chat/identifiers";
import { createRoomOpener } from "../conversation/openRoom";
import { addRoom } from "../rooms/writeRooms";
import { refreshRooms } from "../rooms/refreshRooms";
import type { ChatState } from "../state";
import { invitePeople, expectedMembers } from "./groupInvitations";
import { leaveGroup } from "./leavingRooms";

export interface NewGroup {
  name: string;
  picture?: Blob;
  /** Chain addresses, without the own one. */
  people: readonly string[];
  /** The same for each attempt to make this group. */
  mark: string;
  /** An earlier attempt has failed: the answer alone may have been lost. */
  isRepeated?: boolean;
}

const MARK = "m.merelin.mark";

/** Everybody may publish keys, else they could not write; administrators may do all but end the room. */
const LEVELS = {
  users_default: 0,
  events_default: 0,
  state_default: 50,
  kick: 50,
  ban: 50,
  invite: 0,
  redact: 50,
  events: { "m.room.encryption": 0, "m.room.server_acl": 100, "m.room.tombstone": 100 },
};

async function findMade({ service }: ChatState, mark: string): Promise<string[]> {
  const client = service.client!;
  const made: string[] = [];
  for (const id of (await client.getJoinedRooms()).joined_rooms) {
    const known = service.getRoom(id)?.currentState.getStateEvents("m.room.create", "")?.getContent();
    if ((known ?? (await client.getStateEvent(id, "m.room.create", "")))[MARK] === mark) made.push(id);
  }
  return made;
}

/** When a connection ends before the answer, the browser repeats the request by itself, and the server makes two groups. */
async function leaveTwins(state: ChatState, mark: string, id: string): Promise<void> {
  try {
    for (const made of await findMade(state, mark)) if (made !== id) await leaveGroup(state, made, "removed");
  } catch (error) {
    console.warn("[chat-store] a new group may be there twice:", error);
  }
}

/**
 * Makes a private group and opens it; the invitations follow. Resolves to its id, and fails only when there is no group:
 * servers refuse many invitations at once, and one refused invitation fails the request although the room exists.
 */
export async function createGroup(state: ChatState, group: NewGroup): Promise<string> {
  const { name, picture, people, mark, isRepeated } = group;
  const { service } = state;
  const open = createRoomOpener(state);
  await whenConnected(service, state.closeSignal);
  const url = picture && (await service.uploadContentMxc(await resizeAvatarImage(picture)));
  const ownId = service.getUserId() ?? "";
  const look = [
    { type: "m.room.name", state_key: "", content: { name } },
    ...(url ? [{ type: "m.room.avatar", state_key: "", content: { url } }] : []),
  ];
  const request = {
    visibility: "private" as never, // an enum that only a run-time import of the library would give
    creation_content: { [MARK]: mark },
    initial_state: [{ type: "m.set.encrypted", state_key: "", content: { encrypted: true } }, ...look],
    power_level_content_override: { users: { [ownId]: 100 }, ...LEVELS },
  };
  const [made] = isRepeated ? await findMade(state, mark) : [];
  for (const { type, content } of made ? look : []) await service.sendStateEvent(made, type, content);
  const id = made ?? (await service.createRoom(request)).room_id;
  void leaveTwins(state, mark, id);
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
