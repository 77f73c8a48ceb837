import { shallowReactive, shallowRef } from "vue";
import type { GroupInvitations } from "./groupInvitations";
import type { PeerKeysStatus } from "./peerKeys";
import type { GroupRemoval } from "./removeForEveryone";

/** The keys of all maps are room ids. */
export const createMembersState = () => ({
  /** Counts the changes of the room's rules and members. Computed values read it in order to be updated after each. */
  roomRules: shallowReactive(new Map<string, number>()),
  peerKeysStatus: shallowRef(new Map<string, PeerKeysStatus>()),
  ignoredUserIds: shallowRef<ReadonlySet<string>>(new Set()),
  groupInvitations: shallowReactive(new Map<string, GroupInvitations>()),
  /** Resolves once `groupInvitations` has those that an earlier page left unfinished. */
  invitationsLoaded: shallowRef<Promise<void>>(Promise.resolve()),
  invitingRoomIds: new Set<string>(),
  /** For each invited user id, the id of their membership event before. See `pendingInvites.ts`. */
  pendingInvites: new Map<string, Map<string, string | undefined>>(),
  /** Requests that invite the other person of a conversation again. */
  peerInvitations: new Map<string, Promise<void>>(),
  /** Groups whose preview told the user, before joining, that they are not encrypted. See `LocalRoom.isOpen`. */
  joinedUnencryptedIds: new Set<string>(),
  groupRemovals: shallowReactive(new Map<string, GroupRemoval>()),
  /** Rooms being left, which are no longer listed. Each promise resolves to false if leaving fails. */
  leavingRooms: new Map<string, Promise<boolean>>(),
});
