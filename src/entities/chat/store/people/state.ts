import { ref, shallowRef } from "vue";
import type { RoomMembers } from "../clientRoom";

export const createPeopleState = () => ({
  /** Address to the name that the user gave the contact, and when. */
  localAliases: shallowRef(new Map<string, string>()),
  aliasTimes: new Map<string, number>(),
  /** Room id to the addresses of who is typing. */
  typing: shallowRef(new Map<string, string[]>()),
  /** There are rooms, whose members have been seen. */
  namesReady: ref(false),
  /** Member lists that have been seen. */
  seenMembers: new WeakSet<RoomMembers>(),
  profilesLoadedRoomIds: new Set<string>(),
});
