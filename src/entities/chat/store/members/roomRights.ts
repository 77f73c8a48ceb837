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
  /** An administrator has taken the account's word. */
  isMuted: boolean;
  canInvite: boolean;
  canPin: boolean;
  /** Those of others. */
  canRemoveMessages: boolean;
  /** Name, picture and description. */
  canEditInfo: boolean;
  /** Who can come in. */
  canChangeAccess: boolean;
  /** Outranks everybody else, so that nobody stays behind. */
  canEndForAll: boolean;
  /** From 50 on an administrator; below 0 muted. */
  levelOf(address: string): number;
  /** Stands above this person, named by chain address. The following need that, and more. */
  outranks(address: string): boolean;
  canRemove(address: string): boolean;
  canBan(address: string): boolean;
  /** Mute, and take the role of administrator. */
  canSetLevel(address: string): boolean;
  canPromote(address: string): boolean;
}

/** The client has news of the room's rules or of who is in it. */
export function markRoomRulesChanged({ members }: ChatState, roomId: string): void {
  members.roomRules.set(roomId, (members.roomRules.get(roomId) ?? 0) + 1);
}

/**
 * Whether nobody else in the room has this level. Goes through those with one of their own: a group may have thousands of
 * members.
 */
function areOthersBelow(room: Room, ownId: string, level: number): boolean {
  const { users, usersDefault } = readPowerLevels(room)!;
  const isThere = (userId: string) => ["join", "invite"].includes(room.getMember(userId)?.membership ?? "");
  const equals = Object.keys(users).filter((userId) => getMemberPowerLevel(room, userId) >= level);
  return usersDefault < level && !equals.some((userId) => userId !== ownId && isThere(userId));
}

/** Views that read it follow every change of the room's rules. */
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
    // as long as the client knows nothing, or after a start still the invitation that was accepted, nothing speaks against it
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
