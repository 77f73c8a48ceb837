import { shallowReactive, shallowRef } from "vue";
import type { GroupInvitations } from "./groupInvitations";
import type { PeerKeysStatus } from "./peerKeys";
import type { GroupRemoval } from "./removeForEveryone";

/** By room id, where nothing else is said. */
export const createMembersState = () => ({
  /** How often the room's rules or members have changed. See `roomRights.ts`. */
  roomRules: shallowReactive(new Map<string, number>()),
  peerKeysStatus: shallowRef(new Map<string, PeerKeysStatus>()),
  ignoredUserIds: shallowRef<ReadonlySet<string>>(new Set()),
  groupInvitations: shallowReactive(new Map<string, GroupInvitations>()),
  /** Resolves when what an earlier page left undone is among them. */
  invitationsRead: shallowRef<Promise<void>>(Promise.resolve()),
  invitingRoomIds: new Set<string>(),
  /** And by user id: what the client's room had of the person before. See `pendingInvites.ts`. */
  pendingInvites: new Map<string, Map<string, string | undefined>>(),
  /** The invitation of a person who had left. */
  peerInvitations: new Map<string, Promise<void>>(),
  /** Groups that the user entered knowing that nothing is encrypted there; see `LocalRoom.isOpen`. */
  joinedUnencryptedIds: new Set<string>(),
  groupRemovals: shallowReactive(new Map<string, GroupRemoval>()),
  /** Rooms being left: gone for the user, while the client still has them. Resolves with false when that failed. */
  leavingRooms: new Map<string, Promise<boolean>>(),
});
