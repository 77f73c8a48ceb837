/** Inviting, removing and ranking the members of a room. Screens name them by chain address. */
import {
  getMatrixClientService,
  getMemberPowerLevel,
  getMemberPowerLevelExplicit,
  mayPerform,
} from "#entities/chat/matrix/index";
import { addressFromMatrixId } from "#entities/chat/messages/index";
import { accountHexId, matrixId } from "#shared/lib/chatIdentifiers";
import { hexEncodeName } from "#shared/lib/hexName";
import { isPlainName, stateContent } from "../clientRoom";
import { isBannedFromRoom } from "./roomAccess";
import { changeRoom, roomOf } from "../rooms/roomIndex";
import type { ChatState } from "../state";

export const userIdOf = (address: string): string => matrixId(hexEncodeName(address).toLowerCase());

/** False, with a warning, when the account's rank does not allow the change or the server refuses it. */
export async function administrate(
  operation: string,
  roomId: string,
  eventType: string,
  work: () => Promise<unknown>,
): Promise<boolean> {
  const client = getMatrixClientService();
  if (!mayPerform(client.getRoom(roomId), eventType, client.getUserId())) {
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

export async function inviteMember(state: ChatState, roomId: string, address: string): Promise<boolean> {
  const userId = userIdOf(address);
  if (isBannedFromRoom(roomId, userId)) {
    console.warn("[chat-store] inviteMember blocked: target is banned from room");
    return false;
  }
  try {
    await getMatrixClientService().invite(roomId, userId);
  } catch (error) {
    console.warn("[chat-store] inviteMember error:", error);
    return false;
  }
  const { members = [], invitedMembers = [] } = roomOf(state, roomId) ?? {};
  const hexId = accountHexId(userId);
  if (![...members, ...invitedMembers].includes(hexId))
    changeRoom(state, roomId, { invitedMembers: [...invitedMembers, hexId] });
  return true;
}

/** A member of rank is brought down first: servers refuse to remove equals. */
export async function removeMember(roomId: string, userId: string, how: "kick" | "ban"): Promise<void> {
  const client = getMatrixClientService();
  if (getMemberPowerLevelExplicit(client.getRoom(roomId), userId) > 0) await client.setPowerLevel(roomId, userId, 0);
  await client[how](roomId, userId);
}

async function removeFromRoom(
  state: ChatState,
  roomId: string,
  address: string,
  how: "kick" | "ban",
): Promise<boolean> {
  const userId = userIdOf(address);
  const isDone = await administrate(`${how}Member`, roomId, "m.room.member", () => removeMember(roomId, userId, how));
  const { members = [], invitedMembers = [] } = roomOf(state, roomId) ?? {};
  const others = (ids: string[]) => ids.filter((id) => id !== accountHexId(userId));
  if (isDone) changeRoom(state, roomId, { members: others(members), invitedMembers: others(invitedMembers) });
  return isDone;
}

export const kickMember = (state: ChatState, roomId: string, address: string): Promise<boolean> =>
  removeFromRoom(state, roomId, address, "kick");

export const banMember = (state: ChatState, roomId: string, address: string): Promise<boolean> =>
  removeFromRoom(state, roomId, address, "ban");

export const unbanMember = (roomId: string, userId: string): Promise<boolean> =>
  administrate("unbanMember", roomId, "m.room.member", () => getMatrixClientService().unban(roomId, userId));

export function getBannedMembers(roomId: string): { userId: string; name: string }[] {
  const banned = getMatrixClientService().getRoom(roomId)?.getMembersWithMembership("ban") ?? [];
  return banned.map(({ userId, rawDisplayName, name }) => {
    const address = addressFromMatrixId(userId);
    const known = [rawDisplayName, name].find((text) => text && text !== userId);
    return { userId, name: known ?? (isPlainName(address) ? address : "?") };
  });
}

export const setMemberPowerLevel = (roomId: string, address: string, level: number): Promise<boolean> =>
  administrate("setMemberPowerLevel", roomId, "m.room.power_levels", () =>
    getMatrixClientService().setPowerLevel(roomId, userIdOf(address), level),
  );

/** A member below 0 may read but not write. */
export const muteMember = (roomId: string, address: string, muted: boolean): Promise<boolean> =>
  setMemberPowerLevel(roomId, address, muted ? -1 : 0);

export interface RoomPowerLevels {
  myLevel: number;
  /** Matrix user id to level. */
  levels: Record<string, number>;
}

export function getRoomPowerLevels(roomId: string): RoomPowerLevels {
  const client = getMatrixClientService();
  const room = client.getRoom(roomId);
  if (!room) return { myLevel: 0, levels: {} };
  const { users = {} } = stateContent(room, "m.room.power_levels") ?? {};
  return { myLevel: getMemberPowerLevel(room, client.getUserId()), levels: users as Record<string, number> };
}

export const getMemberPowerLevelById = (roomId: string, userId: string): number =>
  getMemberPowerLevelExplicit(getMatrixClientService().getRoom(roomId), userId);

/** Takes the hex name of the member. */
export const isMemberMuted = (roomId: string, hexId: string): boolean =>
  (getRoomPowerLevels(roomId).levels[matrixId(hexId)] ?? 0) < 0;
