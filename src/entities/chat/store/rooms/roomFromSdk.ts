/** Builds the record of a room from what the Matrix client knows. */
import type { Room, RoomMember } from "matrix-js-sdk";
import type { MatrixKit } from "#entities/chat/matrix/index";
import { isFromPush } from "#entities/chat/db/index";
import { addressFromMatrixId, isUsableDisplayName, isUsableRoomName } from "#entities/chat/messages/index";
import { ENCRYPTED_PLACEHOLDER, type DisplayMessage, type DisplayRoom } from "#entities/chat/types";
import { clearedAtOf } from "../conversation/clearedHistory";
import { membersOf, stateContent, type RoomMembers } from "../clientRoom";
import { readTimelineEnd } from "./lastTimelineMessage";
import { getDisplayName } from "../people/displayNames";
import { roomToLastMessage } from "./roomFromLocal";
import { roomOf } from "./roomIndex";
import type { ChatState } from "../state";
import { firstUnreadCount } from "./unreadCounts";

/** Marks an avatar that is the profile picture of the address behind it. */
export const PROFILE_AVATAR = "__halvora__:";

const SHOWN_NAMES = 3;

export function roomFromSdk(state: ChatState, matrixKit: MatrixKit, room: Room): DisplayRoom {
  const members = membersOf(room);
  // Anybody can name a room like a conversation of two. Where a third person has been, it must say whose words are whose.
  const isGroup = !matrixKit.isTetatetChat(room) || members.all.length > 2;
  const ownUserId = state.service.getUserId() ?? "";
  const peer = members.all.find((member) => member.userId !== ownUserId);
  const peerAddress = peer && addressFromMatrixId(peer.userId);
  const previous = roomOf(state, room.roomId);
  const { activityTime, lastMessage: newestMessage } = readTimelineEnd(state, room);
  const lastMessage = chooseLastMessage(state, room.roomId, newestMessage);
  const membership = room.getMyMembership() === "invite" ? "invite" : "join";
  const topic: unknown = stateContent(room, "m.room.topic")?.topic;

  return {
    id: room.roomId,
    name: isGroup ? groupName(state, room, members, ownUserId) : directName(state, peer, previous?.name, room.name),
    avatar: isGroup ? groupAvatar(state, room) : peerAddress && PROFILE_AVATAR + peerAddress,
    isGroup,
    members: members.joined,
    invitedMembers: members.invited,
    membership,
    unreadCount: state.storedRoomMap.value.get(room.roomId)?.unreadCount ?? firstUnreadCount(state, room),
    topic: typeof topic === "string" ? topic : undefined,
    updatedAt: Math.max(activityTime ?? membershipTime(room, ownUserId, membership), lastMessage?.timestamp ?? 0),
    lastMessage,
  };
}

/** A group without a name of its own is called after its members. */
function groupName(state: ChatState, room: Room, { all }: RoomMembers, ownUserId: string): string {
  if (!room.name.startsWith("#") || room.name.length <= 20) return room.name || room.roomId;
  const others = all.filter((member) => member.userId !== ownUserId);
  const names = others.slice(0, SHOWN_NAMES).map(({ userId }) => getDisplayName(state, addressFromMatrixId(userId)));
  return names.join(", ") + (others.length > SHOWN_NAMES ? "..." : "");
}

/** The other person's name: the chain's, then what rooms say, then the one shown before, then the address. */
function directName(state: ChatState, peer: RoomMember | undefined, previousName = "", roomName = ""): string {
  if (!peer) return previousName || roomName;
  const address = addressFromMatrixId(peer.userId);
  if (state.profiles.hasNone(address)) return address;
  const memberName = state.memberDisplayNames.value.get(address);
  const names = [state.profiles.getUser(address)?.name, peer.rawDisplayName, memberName, previousName];
  return names.find((name) => isUsableDisplayName(name) && isUsableRoomName(name, address)) ?? address;
}

function groupAvatar(state: ChatState, room: Room): string | undefined {
  const url: unknown = stateContent(room, "m.room.avatar")?.url;
  return typeof url === "string" && url ? (state.service.mxcToHttp(url) ?? url) : undefined;
}

/** When the account was invited or joined; a room without any known time goes to the end of the list. */
function membershipTime(room: Room, ownUserId: string, membership: "join" | "invite"): number {
  const time = (type: string, key: string) => room.currentState.getStateEvents(type, key)?.getTs();
  if (membership === "join") return time("m.room.member", ownUserId) || 0;
  return time("m.room.member", ownUserId) || time("m.room.create", "") || 1;
}

/**
 * The newest of what the room's row and the client's timeline hold. Of one and the same message the row has the readable
 * form, unless the client knows of its deletion.
 */
function chooseLastMessage(state: ChatState, roomId: string, received?: DisplayMessage): DisplayMessage | undefined {
  const row = state.storedRoomMap.value.get(roomId);
  const clearedAt = clearedAtOf(state, roomId);
  const [stored, newest] = [
    row && !(received && isFromPush(row)) && roomToLastMessage(row, state.decryptedPreviews.get(roomId)),
    received,
  ].map((message) => (message && message.timestamp > clearedAt ? message : undefined));
  if (!stored || !newest) return stored ?? newest;
  if (stored.id !== newest.id) return newest.timestamp >= stored.timestamp ? newest : stored;
  return newest.deleted || stored.content === ENCRYPTED_PLACEHOLDER ? { ...newest, status: stored.status } : stored;
}
