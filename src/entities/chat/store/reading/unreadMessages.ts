/** Which messages the user has not read yet, by what is stored here. */
import { isDeletedMessage } from "#entities/chat/db/index";
import type { LocalMessage } from "#entities/chat/types";
import { clearedAtOf } from "../conversation/clearedHistory";
import { holesOf, wholeAround } from "../conversation/findHoles";
import { readHereUntil } from "../rooms/unreadCounts";
import type { ChatState } from "../state";

/** Who has written so many messages since has read those before. */
const LOOKED_THROUGH = 100;

export interface FirstUnread {
  id: string;
  /** Up to this time everything is read. */
  readUntil: number;
  /** Missing as long as some of them are still at the server. */
  count?: number;
  /** How many messages can be shown from there on without a gap; no more than `LOOKED_THROUGH` are counted. */
  shown: number;
}

export const countReceivedAfter = async (state: ChatState, roomId: string, time: number): Promise<number> =>
  (await state.chatDbKitRef.value?.messages.countInboundAfter(
    roomId,
    time,
    state.accountAddress.value,
    clearedAtOf(state, roomId),
  )) ?? 0;

/** Nothing for a room where everything is read, that was never read in, or where what follows is still to be loaded. */
export async function findFirstUnread(state: ChatState, roomId: string): Promise<FirstUnread | undefined> {
  const kit = state.chatDbKitRef.value;
  const row = await kit?.rooms.getRoom(roomId);
  const readUntil = readHereUntil(state, row);
  if (!kit || !readUntil) return undefined;
  const clearedAt = clearedAtOf(state, roomId);
  const { after, upTo: wholeUpTo } = await wholeAround(kit, roomId, readUntil);
  const [newestHole] = await holesOf(kit, roomId);
  // what an unbegun hole lacks is not known yet, nor whether there is one before what was not compared
  const upTo = Math.min(newestHole && !newestHole.token ? newestHole.after : wholeUpTo, row?.joinedUpTo ?? Infinity);
  if (after > Math.max(readUntil, clearedAt)) return undefined;
  const isUnread = (message: LocalMessage) =>
    message.senderId !== state.accountAddress.value && message.type !== "system" && !isDeletedMessage(message);
  const later = await kit.messages.getMessagesAfter(roomId, readUntil, LOOKED_THROUGH, clearedAt);
  const shown = later.filter(({ timestamp }) => timestamp <= upTo);
  const at = shown.findIndex(isUnread);
  if (at < 0) return undefined;
  const { eventId, clientId } = shown[at];
  const count = upTo < Infinity ? undefined : await countReceivedAfter(state, roomId, readUntil);
  return { id: eventId ?? clientId, readUntil, count, shown: shown.length - at };
}
