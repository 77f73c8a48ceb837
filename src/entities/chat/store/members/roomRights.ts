/** What the account may do in a room. */
import type { Room } from "matrix-js-sdk";
import { getMemberPowerLevel, mayPerform, readPowerLevels } from "#entities/chat/matrix/index";
import { userIdOf } from "#entities/chat/messages/index";
import type { ChatState } from "../state";
import { newerChatOf } from "./peerWhoLeft";

/** The level that makes a member an administrator. */
const ADMINISTRATOR = 50;

export interface RoomRights {
  isAdministrator: boolean;
  /** Without the account, nobody could manage the room. */
  isLastAdministrator: boolean;
  canWrite: boolean;
  isMuted: boolean;
  canInvite: boolean;
  canPin: boolean;
  /** Messages of other members. */
  canRemoveMessages: boolean;
  /** Name, picture and description. */
  canEditInfo: boolean;
  /** Make the room public or private. */
  canChangeAccess: boolean;
  /** Delete the room for everybody: the account outranks all other members, so that it can remove them first. */
  canEndForAll: boolean;
  /** From 50 on an administrator; below 0 muted. */
  levelOf(address: string): number;
  /** Whether the account has a higher power level than this person. The rights below need that. */
  outranks(address: string): boolean;
  canRemove(address: string): boolean;
  canBan(address: string): boolean;
  /** Mute the person, or end their role as administrator. */
  canSetLevel(address: string): boolean;
  canPromote(address: string): boolean;
}

/** Called when the room's rules or members have changed: computed values that have read `roomRules` are updated. */
export function markRoomRulesChanged({ members }: ChatState, roomId: string): void {
  members.roomRules.set(roomId, (members.roomRules.get(roomId) ?? 0) + 1);
}

/**
 * Whether all other members have a lower level than this one. Checks only users with a level of their own, since a group may
 * have thousands of members.
 */
function areOthersBelow(room: Room, ownId: string, level: number): boolean {
  const { users, usersDefault } = readPowerLevels(room)!;
  const isInRoom = (userId: string) => ["join", "invite"].includes(room.getMember(userId)?.membership ?? "");
  const notBelow = Object.keys(users).filter((userId) => getMemberPowerLevel(room, userId) >= level);
  return usersDefault < level && !notBelow.some((userId) => userId !== ownId && isInRoom(userId));
}

/** Reactive: follows the changes of the room's rules and members. */
export function roomRights(state: ChatState, roomId: string): RoomRights {
  const { service } = state;
  void state.members.roomRules.get(roomId);
  const room = service.getRoom(roomId);
  const ownId = service.getUserId() ?? "";
  const isIn = room?.getMyMembership() === "join";
  const ownLevel = getMemberPowerLevel(room, ownId);

  const mayChange = (...types: string[]) => isIn && types.every((type) => mayPerform(room, type, ownId));
  const mayAct = (action: "kick" | "ban" | "redact") =>
    isIn && room.currentState.hasSufficientPowerLevelFor(action, ownLevel);
  const isAdministrator = isIn && ownLevel >= ADMINISTRATOR;
  const levelOf = (address: string) => getMemberPowerLevel(room, userIdOf(address));
  const outranks = (address: string) => isIn && levelOf(address) < ownLevel;
  const canSetLevel = (address: string) => mayChange("m.room.power_levels") && outranks(address);

  return {
    isAdministrator,
    get isLastAdministrator() {
      return isAdministrator && room!.getJoinedMemberCount() > 1 && areOthersBelow(room!, ownId, ADMINISTRATOR);
    },
    // assumed while the client doesn't know the room yet, or still has an invitation that was accepted before a restart
    get canWrite() {
      if (!room?.getMember(ownId) || room.getMyMembership() === "invite") return true;
      return isIn && room.currentState.maySendMessage(ownId) && !newerChatOf(state, roomId);
    },
    isMuted: isIn && ownLevel < 0,
    canInvite: isIn && room.canInvite(ownId),
    canPin: mayChange("m.room.pinned_events"),
    canRemoveMessages: mayAct("redact"),
    canEditInfo: mayChange("m.room.name", "m.room.avatar", "m.room.topic"),
    canChangeAccess: mayChange("m.room.join_rules"),
    get canEndForAll() {
      return mayAct("kick") && areOthersBelow(room!, ownId, ownLevel);
    },
    levelOf,
    outranks,
    canRemove: (address) => mayAct("kick") && outranks(address),
    canBan: (address) => mayAct("ban") && outranks(address),
    canSetLevel,
    canPromote: (address) => ownLevel >= ADMINISTRATOR && canSetLevel(address),
  };
}
