/** Writes what the Matrix client tells of rooms into the rooms table, and only where it differs. */
import type { Room } from "matrix-js-sdk";
import { isTooLarge } from "#entities/chat/crypto/index";
import { DELETED_PREVIEW, isFromPush, type RoomSyncInput } from "#entities/chat/db/index";
import { ENCRYPTED_PLACEHOLDER, type DisplayRoom, type LocalRoom } from "#entities/chat/types";
import { accountHexId } from "#shared/lib/chatIdentifiers";
import { yieldToEventLoop } from "#shared/lib/eventLoop";
import { readHistoryVisibility, stateContent } from "../clientRoom";
import { clearedAtOf } from "../conversation/clearedHistory";
import { isRoomPublic } from "../members/roomAccess";
import type { ChatState } from "../state";

const ROWS_PER_WRITE = 100;
const LOCAL_STATUS = { sending: "pending", failed: "failed" } as const;

export function storedRoomFromDisplay(record: DisplayRoom, historyVisibility: string | null): RoomSyncInput {
  const { id, name, avatar, isGroup, members, membership, unreadCount, updatedAt, lastMessage } = record;
  const status = lastMessage?.status;
  return {
    id,
    name,
    avatar,
    isGroup,
    members,
    membership,
    topic: record.topic ?? "",
    syncedAt: Date.now(),
    updatedAt,
    lastMessageTimestamp: lastMessage?.timestamp || updatedAt || undefined,
    unreadCount,
    lastMessagePreview: lastMessage?.deleted ? DELETED_PREVIEW : lastMessage?.content.slice(0, 200),
    lastMessageSenderId: lastMessage?.senderId,
    lastMessageType: lastMessage?.type,
    lastMessageEventId: lastMessage?.id || undefined,
    lastMessageCallInfo: lastMessage?.callInfo,
    lastMessageSystemMeta: lastMessage?.systemMeta,
    lastMessageLocalStatus: status === "sending" || status === "failed" ? LOCAL_STATUS[status] : "synced",
    historyVisibility,
  };
}

/** For whom the account's texts are, as long as the room is what it was. Nothing for one that is not known well yet. */
function secrecyOf(
  state: ChatState,
  { isGroup, membership, members, invitedMembers = [] }: DisplayRoom,
  room: Room,
): Pick<LocalRoom, "wasEncrypted" | "peer"> {
  if (membership !== "join" || !stateContent(room, "m.room.join_rules")) return {};
  const own = accountHexId(state.service.getUserId() ?? "");
  const [peer] = isGroup ? [] : [...members, ...invitedMembers].filter((member) => member !== own);
  const isEncrypted = !isRoomPublic(state, room.roomId) && !isTooLarge(room);
  return { ...(isEncrypted && { wasEncrypted: true }), ...(peer && { peer }) };
}

/** A row is written whole, members included: not for a message that the event writer puts into it anyway. */
function differs(row: LocalRoom | undefined, input: RoomSyncInput): boolean {
  if (!row) return true;
  return (
    row.name !== input.name ||
    row.avatar !== input.avatar ||
    row.membership !== input.membership ||
    row.isGroup !== input.isGroup ||
    (row.topic ?? "") !== input.topic ||
    (row.historyVisibility ?? null) !== input.historyVisibility ||
    row.members.length !== input.members?.length ||
    (!row.wasEncrypted && !!input.wasEncrypted) ||
    (!row.peer && !!input.peer) ||
    (!row.lastMessageTimestamp && !!input.lastMessageTimestamp)
  );
}

export async function writeChangedRooms(state: ChatState, records: DisplayRoom[]): Promise<void> {
  const kit = state.chatDbKitRef.value;
  if (!kit) return;
  const { service } = state;
  const inputs = records
    .map((record) => {
      const room = service.getRoom(record.id);
      const input = {
        ...storedRoomFromDisplay(record, room && readHistoryVisibility(room)),
        ...(room && secrecyOf(state, record, room)),
      };
      input.clearedAtTs = clearedAtOf(state, record.id) || undefined;
      return input;
    })
    .filter(({ id }) => !state.leavingRoomIds.has(id))
    .filter((input) => differs(state.storedRoomMap.value.get(input.id), input));
  for (let start = 0; start < inputs.length; start += ROWS_PER_WRITE) {
    if (start) await yieldToEventLoop();
    await kit.rooms
      .bulkSyncRooms(inputs.slice(start, start + ROWS_PER_WRITE))
      .catch((error: unknown) => console.warn("[chat-store] rooms could not be stored:", error));
  }
}

/**
 * Brings the last messages of stored rooms up to the client's. For the start and a reconnect, when events may have
 * passed before anybody listened; later on the event writer does it.
 */
export async function writeMissedPreviews(state: ChatState, records: DisplayRoom[]): Promise<void> {
  const kit = state.chatDbKitRef.value;
  const missed = records.filter(({ id, lastMessage }) => {
    const row = state.storedRoomMap.value.get(id);
    if (!row || !lastMessage) return false;
    if (isFromPush(row)) return true;
    return row.lastMessageEventId === lastMessage.id
      ? lastMessage.deleted && row.lastMessagePreview !== DELETED_PREVIEW
      : lastMessage.timestamp > (row.lastMessageTimestamp ?? 0);
  });
  if (!kit || !missed.length) return;
  const write = async () => {
    for (const { id, lastMessage } of missed) {
      const { content, timestamp, senderId, type, id: eventId, callInfo, systemMeta, deleted } = lastMessage!;
      const preview = deleted ? DELETED_PREVIEW : content;
      const isUndecrypted = content === ENCRYPTED_PLACEHOLDER;
      const message = { preview, timestamp, senderId, type, eventId, callInfo, systemMeta, isUndecrypted };
      const row = await kit.rooms.getRoom(id);
      await kit.rooms.updateLastMessage(id, message, !!row && isFromPush(row));
    }
  };
  await kit.db
    .transaction("rw", kit.db.rooms, write)
    .catch((error: unknown) => console.warn("[chat-store] previews could not be stored:", error));
}

/** Gives rooms without a time that of their newest stored message. */
export async function fixRoomTimestamps(state: ChatState): Promise<void> {
  const kit = state.chatDbKitRef.value;
  if (!kit) return;
  try {
    const inputs: RoomSyncInput[] = [];
    for (const row of state.storedRoomMap.value.values()) {
      if (row.lastMessageTimestamp) continue;
      const [newest] = await kit.messages.getMessages(row.id, 1, undefined, row.clearedAtTs);
      if (newest) inputs.push({ id: row.id, lastMessageTimestamp: newest.timestamp, updatedAt: newest.timestamp });
    }
    await kit.rooms.bulkSyncRooms(inputs);
  } catch (error) {
    console.warn("[chat-store] fixRoomTimestamps failed:", error);
  }
}
