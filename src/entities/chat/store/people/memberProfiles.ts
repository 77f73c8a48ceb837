/** Loads the profiles of the rooms' members. */
import type { Room } from "matrix-js-sdk";
import { addressFromMatrixId } from "#entities/chat/messages/index";
import { isAlphanumeric, membersOf } from "../clientRoom";
import { isRoomShareableByLink } from "../members/roomAccess";
import { roomOf } from "../rooms/roomMirror";
import type { ChatState } from "../state";

/** Finds rooms whose members have changed: their profiles may be missing, and are requested again. */
export function trackMembers(state: ChatState, rooms: Room[]): void {
  for (const room of rooms) {
    const members = membersOf(room);
    if (!state.people.seenMembers.has(members)) state.people.profilesLoadedRoomIds.delete(room.roomId);
    state.people.seenMembers.add(members);
  }
  if (state.rooms.storedRoomMap.value.size) state.people.namesReady.value = true;
}

function peopleOf(state: ChatState, roomId: string): string[] {
  const room = state.service.getRoom(roomId);
  if (room) return membersOf(room).addresses;
  return (roomOf(state, roomId)?.members ?? []).map(addressFromMatrixId).filter(isAlphanumeric);
}

/** Requests missing profiles. In public groups, only the sender of the last message needs one. */
export function loadProfilesForRoomIds(state: ChatState, roomIds: string[]): void {
  const missing = new Set<string>();
  for (const roomId of roomIds) {
    if (state.people.profilesLoadedRoomIds.has(roomId)) continue;
    const record = roomOf(state, roomId);
    const isPublic = record?.isGroup && isRoomShareableByLink(state, roomId);
    const people = isPublic ? [record.lastMessageSenderId ?? ""].filter(isAlphanumeric) : peopleOf(state, roomId);
    const unknown = people.filter((address) => !state.profiles.getUser(address));
    for (const address of unknown) missing.add(address);
    if (people.length && !unknown.length && !isPublic) state.people.profilesLoadedRoomIds.add(roomId);
  }
  if (missing.size) state.profiles.enqueueProfiles([...missing]);
}

export async function loadMembersForRooms(state: ChatState, roomIds: string[]): Promise<void> {
  const { service } = state;
  if (service.isReady()) {
    const rooms = roomIds.map((roomId) => service.getRoom(roomId)).filter((room) => !!room);
    await Promise.allSettled(rooms.map((room) => room.loadMembersIfNeeded()));
    trackMembers(state, rooms);
  }
  loadProfilesForRoomIds(state, roomIds);
}

export function clearProfileCache(state: ChatState, roomIds: string[]): void {
  for (const roomId of roomIds) state.people.profilesLoadedRoomIds.delete(roomId);
}
