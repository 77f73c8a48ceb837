/** Builds the record of a room from the Matrix client's room. Messages are stored separately. */
import type { MatrixEvent, Room, RoomMember } from "matrix-js-sdk";
import type { RoomSyncInput } from "#entities/chat/db/index";
import type { MatrixKit } from "#entities/chat/matrix/index";
import { addressFromMatrixId } from "#entities/chat/messages/index";
import type { LocalRoom } from "#entities/chat/types";
import { accountHexId } from "#entities/chat/identifiers";
import {
  isBetweenTwo,
  isRemovedWithoutTrace,
  liveTimelineEvents,
  membersOf,
  rawEventOf,
  readHistoryVisibility,
  stateContent,
  type RoomMembers,
} from "../clientRoom";
import { clearedAtOf } from "../conversation/clearedHistory";
import { editTargetOf } from "../events/eventMessage";
import { getCanonicalDisplayName } from "../people/displayNames";
import type { ChatState } from "../state";
import { readPeer } from "./peerRecord";
import { roomOf } from "./roomMirror";
import { firstUnreadCount } from "../reading/unreadCount";

/** Marks an avatar that is the profile picture of the address behind it. */
export const PROFILE_AVATAR = "__halvora__:";

export function roomFromSdk(state: ChatState, matrixKit: MatrixKit, room: Room): RoomSyncInput {
  const members = membersOf(room);
  const row = roomOf(state, room.roomId);
  const knownPeer = row?.peer ?? readPeer(state, room);
  if (knownPeer) matrixKit.keepTetatet(room);
  const isIncomplete = members.all.length < 2 && row?.isGroup === false; // several syncs may be needed for a new room
  if (isIncomplete) return { id: room.roomId };
  const isGroup = !isBetweenTwo(room, matrixKit);
  const ownUserId = state.service.getUserId() ?? "";
  const peer = members.all.find((member) => member.userId !== ownUserId);
  const peerAddress = peer && addressFromMatrixId(peer.userId);
  const peerId = knownPeer ?? findPeer(room, members, ownUserId, isGroup, matrixKit);
  const membership = room.getMyMembership() === "invite" ? "invite" : "join";
  const topic: unknown = stateContent(room, "m.room.topic")?.topic;

  return {
    id: room.roomId,
    name: isGroup ? groupName(room, matrixKit) : directName(state, peer, row?.name),
    avatar: isGroup ? groupAvatar(state, room) : peerAddress && PROFILE_AVATAR + peerAddress,
    isGroup,
    members: members.joined,
    invitedMembers: members.invited,
    membership,
    topic: typeof topic === "string" ? topic : "",
    historyVisibility: readHistoryVisibility(room),
    ...(peerId && { peer: peerId }),
    ...(isGroup && joinedAtOf(room, ownUserId, row)), // in a conversation of two, both can read all messages
    updatedAt: activityTime(room) ?? membershipTime(room, ownUserId, membership),
    syncedAt: Date.now(),
    ...(state.members.joinedUnencryptedIds.has(room.roomId) && { isOpen: true }), // also if a message has created the row before
    ...(!row && {
      unreadCount: firstUnreadCount(state, room),
      clearedAtTs: clearedAtOf(state, room.roomId) || undefined,
    }),
  };
}

/**
 * The hex name of the other person in a conversation of two, even if a third person had joined before this device saw the
 * room. Undefined while the client doesn't know the room's state.
 */
function findPeer(room: Room, members: RoomMembers, ownUserId: string, isGroup: boolean, matrixKit: MatrixKit) {
  if (room.getMyMembership() !== "join" || !stateContent(room, "m.room.join_rules")) return undefined;
  const own = accountHexId(ownUserId);
  if (!isGroup) return [...members.joined, ...members.invited].find((member) => member !== own);
  if (!matrixKit.isTetatetChat(room)) return undefined;
  return members.all.map(({ userId }) => accountHexId(userId)).find((id) => matrixKit.isNamedAfter(room, own, id));
}

/**
 * The time of the account's invitation: later messages are encrypted for it. If the client no longer has that event, the
 * time from the room's row. Empty after a change of the user's name or picture, whose event has replaced the one of joining.
 */
function joinedAtOf(room: Room, ownUserId: string, row?: LocalRoom): Pick<LocalRoom, "joinedAt"> {
  const member = room.currentState.getStateEvents("m.room.member", ownUserId);
  const before = member?.getPrevContent().membership;
  if (!member || member.getContent().membership === before) return {};
  if (before !== "invite") return { joinedAt: member.getTs() };
  const invitation = room.findEventById(member.getUnsigned().replaces_state ?? "");
  return { joinedAt: invitation?.getTs() ?? row?.joinedAt ?? member.getTs() };
}

/** The time of the last activity, which decides the position of a room whose messages are not stored yet. */
function activityTime(room: Room): number | undefined {
  const isActivity = (event: MatrixEvent) => {
    const raw = rawEventOf(event);
    const isProfileChange =
      raw.type === "m.room.member" && event.getPrevContent().membership === raw.content?.membership;
    return !isProfileChange && !isRemovedWithoutTrace(raw) && raw.type !== "m.reaction" && !editTargetOf(raw);
  };
  return liveTimelineEvents(room).findLast(isActivity)?.getTs();
}

/**
 * The group's own name. Empty for a group without one, and for a conversation of two that others have joined: the views show
 * the names of the members instead.
 */
function groupName(room: Room, matrixKit: MatrixKit): string {
  if (matrixKit.isTetatetChat(room)) return "";
  const name: unknown = stateContent(room, "m.room.name")?.name;
  return (typeof name === "string" && name) || room.getCanonicalAlias() || "";
}

/** The other person's name. Until their profile is loaded, the name shown before. */
function directName(state: ChatState, peer: RoomMember | undefined, previousName = ""): string {
  if (!peer) return previousName;
  const address = addressFromMatrixId(peer.userId);
  const isKnown = state.profiles.getUser(address) ?? state.profiles.hasNoProfile(address);
  return (!isKnown && previousName) || getCanonicalDisplayName(state, address);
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
