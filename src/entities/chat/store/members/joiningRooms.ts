/** Previews and joins rooms, and accepts invitations. */
import { isUnencryptedGroup } from "#entities/chat/crypto/index";
import { addressFromMatrixId, isValidRoomId } from "#entities/chat/messages/index";
import { translate, type TextKey } from "#shared/i18n/index";
import { sleep } from "#shared/lib/async/timeout";
import { useToast } from "#shared/lib/page/toast";
import { setActiveRoom, createRoomOpener } from "../conversation/openRoom";
import { clearProfileCache } from "../people/memberProfiles";
import { markRoomChanged, refreshRooms, refreshRoomsNow } from "../rooms/refreshRooms";
import { declineInvite } from "./leavingRooms";
import { isBannedFromRoom } from "./roomAccess";
import { changeRoom } from "../rooms/writeRooms";
import type { ChatState } from "../state";

type JoinFailure = "invalid_id" | "banned" | "forbidden" | "not_found" | "unknown";

export type JoinRoomResult =
  | { ok: true }
  /** The message is a localisation key, or the server's own text for "unknown". */
  | { ok: false; reason: JoinFailure; errorMessage: string };

export interface RoomPeek {
  name: string;
  topic?: string;
  avatar?: string;
  memberCount: number;
  isEncrypted: boolean;
  /** A stream that everybody can read: the room list leaves it out. */
  isUnlisted: boolean;
}

const FAILURE_TEXTS: Record<JoinFailure, TextKey> = {
  invalid_id: "joinRoom.errorInvalidId",
  banned: "joinRoom.errorBanned",
  forbidden: "joinRoom.errorForbidden",
  not_found: "joinRoom.errorNotFound",
  unknown: "joinRoom.errorUnknown",
};

const failed = (reason: JoinFailure, errorMessage: string = FAILURE_TEXTS[reason]): JoinRoomResult => ({
  ok: false,
  reason,
  errorMessage,
});

/** The server's error code and text, which the library puts in different places. */
function serverErrorOf(error: unknown): { errcode?: string; message?: string } {
  const { errcode, data, message } = (error ?? {}) as {
    errcode?: string;
    message?: string;
    data?: { errcode?: string; error?: string };
  };
  return { errcode: errcode ?? data?.errcode, message: data?.error || message || undefined };
}

const isBanned = (state: ChatState, roomId: string) => isBannedFromRoom(state, roomId, state.service.getUserId() ?? "");

export async function joinRoomById(state: ChatState, roomId: string): Promise<JoinRoomResult> {
  if (!isValidRoomId(roomId)) return failed("invalid_id");
  if (isBanned(state, roomId)) return failed("banned");
  const open = createRoomOpener(state);
  await state.members.leavingRooms.get(roomId); // until then, the client still counts the account as a member
  const isNew = state.service.getRoom(roomId)?.getMyMembership() !== "join";
  // the room's preview has told the user that its messages are not encrypted
  const isUnencrypted = isNew && (await peekRoom(state, roomId))?.isEncrypted === false;
  if (isUnencrypted) state.members.joinedUnencryptedIds.add(roomId);
  try {
    await state.service.joinRoom(roomId);
    // if the room's row exists already, a message may be sent before the refresh below has the room
    if (isUnencrypted)
      await state.chatDbKitRef.value?.rooms
        .updateRoom(roomId, { isOpen: true })
        .catch((error: unknown) => console.warn("[chat-store] joined, but consent not stored:", error));
    // until the sync has the new membership, a refresh would close a room from which the account was removed earlier
    for (let tries = 25; tries && state.service.getRoom(roomId)?.getMyMembership() === "leave"; tries--)
      await sleep(200);
    await refreshRoomsNow(state);
    open(roomId);
    return { ok: true };
  } catch (error) {
    console.warn("[chat-store] joinRoomById error:", error);
    state.members.joinedUnencryptedIds.delete(roomId);
    const { errcode, message } = serverErrorOf(error);
    if (isBanned(state, roomId) || errcode === "M_BAD_STATE") return failed("banned");
    if (errcode === "M_FORBIDDEN") return failed("forbidden");
    const { httpStatus } = error as { httpStatus?: number }; // some servers give 404 another code
    if (errcode === "M_NOT_FOUND" || httpStatus === 404) return failed("not_found");
    return failed("unknown", message);
  }
}

/** What the server tells non-members about a room; undefined if it tells them nothing. */
export async function peekRoom(state: ChatState, roomId: string): Promise<RoomPeek | undefined> {
  const { client } = state.service;
  if (!isValidRoomId(roomId) || !client) return undefined;
  try {
    const room = await client.getRoomSummary(roomId);
    return {
      name: room.name ?? "",
      topic: room.topic,
      avatar: room.avatar_url,
      memberCount: room.num_joined_members,
      isEncrypted: !isUnencryptedGroup(room.join_rule, room.num_joined_members),
      isUnlisted: room.world_readable,
    };
  } catch (error) {
    console.warn("[chat-store] peekRoom failed:", error);
    return undefined;
  }
}

/** The address of the person who has invited the account, once the client knows it. Reactive. */
export function inviterOf({ service, members }: ChatState, roomId: string): string | undefined {
  void members.roomRules.get(roomId);
  const invitation = service.getRoom(roomId)?.getMember(service.getUserId() ?? "")?.events.member;
  const inviter = invitation?.getSender();
  return inviter && addressFromMatrixId(inviter);
}

/** Shows an error and resolves to false when it fails. */
export async function acceptInvite(state: ChatState, roomId: string): Promise<boolean> {
  try {
    await state.service.joinRoom(roomId);
  } catch (error) {
    console.warn("[chat-store] acceptInvite error:", error);
    const isEmpty = (error as { httpStatus?: number }).httpStatus === 404; // everybody has left, and nobody can join any more
    useToast().toast(translate(isEmpty ? "chat.inviteEmpty" : "chat.inviteFailed"), "error");
    if (isEmpty) await declineInvite(state, roomId);
    return false;
  }
  changeRoom(state, roomId, { membership: "join" });
  markRoomChanged(state, roomId);
  refreshRooms(state);
  if (state.activeRoomId.value === roomId) {
    clearProfileCache(state, [roomId]);
    setActiveRoom(state, roomId);
  }
  return true;
}
