import { ref, shallowRef } from "vue";
import type { RoomMembers } from "../clientRoom";

export const createPeopleState = () => ({
  /** The user's own names for contacts by address, and when they were changed. */
  localAliases: shallowRef(new Map<string, string>()),
  aliasTimes: new Map<string, number>(),
  /** Addresses of the people who are typing, by room id. */
  typing: shallowRef(new Map<string, string[]>()),
  /** The room list is there, and the client knows the rooms' members. */
  namesReady: ref(false),
  /** Used by `trackMembers`: a changed member list is a new object. */
  seenMembers: new WeakSet<RoomMembers>(),
  profilesLoadedRoomIds: new Set<string>(),
});
