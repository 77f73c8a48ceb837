/** Removes, bans, mutes and promotes the members of a room. */
import { getMemberPowerLevelExplicit, mayPerform } from "#entities/chat/matrix/index";
import { userIdOf } from "#entities/chat/messages/index";
import { accountHexId } from "#entities/chat/identifiers";
import { roomOf } from "../rooms/roomMirror";
import { getDisplayName } from "../people/displayNames";
import { changeRoom } from "../rooms/writeRooms";
import type { ChatState } from "../state";

/** Resolves to false when the account's power level doesn't allow the change, or when the server rejects it. */
export async function changeAsAdministrator(
  state: ChatState,
  operation: string,
  roomId: string,
  eventType: string,
  work: () => Promise<unknown>,
): Promise<boolean> {
  const { service } = state;
  if (!mayPerform(service.getRoom(roomId), eventType, service.getUserId())) {
    console.warn(`[chat-store] ${operation}: insufficient power level (SDK)`);
    return false;
  }
  try {
    await work();
    return true;
  } catch (error) {
    console.warn(`[chat-store] ${operation} error:`, error);
    return false;
  }
}

/** Demotes administrators first, since servers don't let members remove others of their own power level. */
export async function removeMember(
  state: ChatState,
  roomId: string,
  userId: string,
  how: "kick" | "ban",
): Promise<void> {
  const { service } = state;
  if (getMemberPowerLevelExplicit(service.getRoom(roomId), userId) > 0)
    await service.setPowerLevel(roomId, userId, 0).catch(() => {}); // the removal itself shows whether it was needed
  await service[how](roomId, userId);
}

async function removeFromRoom(
  state: ChatState,
  roomId: string,
  address: string,
  how: "kick" | "ban",
): Promise<boolean> {
  const userId = userIdOf(address);
  const isDone = await changeAsAdministrator(state, `${how}Member`, roomId, "m.room.member", () =>
    removeMember(state, roomId, userId, how),
  );
  const { members = [], invitedMembers = [] } = roomOf(state, roomId) ?? {};
  const remaining = (ids: string[]) => ids.filter((id) => id !== accountHexId(userId));
  if (isDone) changeRoom(state, roomId, { members: remaining(members), invitedMembers: remaining(invitedMembers) });
  return isDone;
}

export const kickMember = (state: ChatState, roomId: string, address: string): Promise<boolean> =>
  removeFromRoom(state, roomId, address, "kick");

export const banMember = (state: ChatState, roomId: string, address: string): Promise<boolean> =>
  removeFromRoom(state, roomId, address, "ban");

export const unbanMember = (state: ChatState, roomId: string, userId: string): Promise<boolean> =>
  changeAsAdministrator(state, "unbanMember", roomId, "m.room.member", () => state.service.unban(roomId, userId));

export const getBannedMembers = (state: ChatState, roomId: string): { userId: string; name: string }[] =>
  (state.service.getRoom(roomId)?.getMembersWithMembership("ban") ?? []).map(({ userId }) => ({
    userId,
    name: getDisplayName(state, userId),
  }));

export const setMemberPowerLevel = (
  state: ChatState,
  roomId: string,
  address: string,
  level: number,
): Promise<boolean> =>
  changeAsAdministrator(state, "setMemberPowerLevel", roomId, "m.room.power_levels", () =>
    state.service.setPowerLevel(roomId, userIdOf(address), level),
  );

/** A member below 0 may read but not write. */
export const muteMember = (state: ChatState, roomId: string, address: string, muted: boolean): Promise<boolean> =>
  setMemberPowerLevel(state, roomId, address, muted ? -1 : 0);
