/** Finds unread messages in the database. */
import { isDeletedMessage } from "#entities/chat/db/index";
import type { LocalMessage } from "#entities/chat/types";
import { clearedAtOf } from "../conversation/clearedHistory";
import { rangeAround } from "../conversation/storedRanges";
import { getReadMarker } from "./readMarker";
import type { ChatState } from "../state";

const PAGE_SIZE = 100;

const countsAsUnread = (message: LocalMessage, ownAddress: string): boolean =>
  message.senderId !== ownAddress &&
  !isDeletedMessage(message) &&
  (message.type !== "system" || !!message.callInfo?.missed);

/** Stored messages after a time, oldest first. Many may come before an unread one: own messages, and people who joined or left. */
async function* pagesAfter(state: ChatState, roomId: string, time: number): AsyncGenerator<LocalMessage[]> {
  let page: LocalMessage[];
  do {
    const clearedAt = clearedAtOf(state, roomId);
    page = (await state.chatDbKitRef.value?.messages.getMessagesAfter(roomId, time, PAGE_SIZE, clearedAt)) ?? [];
    yield page;
    time = page.at(-1)?.timestamp ?? time;
  } while (page.length === PAGE_SIZE);
}

export interface FirstUnread {
  id: string;
  timestamp: number;
  /** Number of unread messages. Undefined while some of them are still at the server. */
  count?: number;
  /** Number of messages that follow without a gap, at most `PAGE_SIZE`. */
  shown: number;
}

export const countReceivedAfter = async (state: ChatState, roomId: string, time: number): Promise<number> =>
  (await state.chatDbKitRef.value?.messages.countInboundAfter(
    roomId,
    time,
    state.accountAddress.value,
    clearedAtOf(state, roomId),
  )) ?? 0;

/**
 * No message is missing between the read marker and this time. A room that was not checked for gaps may have one after `joinedUpTo`. The
 * newest gap may reach up to the newest message as long as nothing in it was loaded.
 */
export async function findCompleteUntil(state: ChatState, roomId: string): Promise<number> {
  const kit = state.chatDbKitRef.value!;
  const readUntil = getReadMarker(state, roomId);
  const isGapless = () => kit.eventWriter.gaplessRooms.hasNoGap(roomId);
  const wasGapless = isGapless();
  const { after, upTo, newestGap } = await rangeAround(kit, roomId, readUntil);
  if (!readUntil) return Infinity;
  if (after > Math.max(readUntil, clearedAtOf(state, roomId))) return readUntil;
  const isGapOpen = newestGap && !newestGap.token;
  // read only if needed: the room's row changes with each message, and live queries would run again each time
  const joinedUpTo = wasGapless && isGapless() ? undefined : (await kit.rooms.getRoom(roomId))?.joinedUpTo;
  return Math.min(joinedUpTo ?? Infinity, isGapOpen ? newestGap.after : upTo);
}

/** Undefined if everything is read, the room was never read, or messages may be missing before the first unread one. */
export async function findFirstUnread(state: ChatState, roomId: string): Promise<FirstUnread | undefined> {
  const kit = state.chatDbKitRef.value;
  const row = await kit?.rooms.getRoom(roomId);
  const readUntil = getReadMarker(state, roomId, row);
  if (!kit || !readUntil) return undefined;
  const upTo = await findCompleteUntil(state, roomId);
  const own = state.accountAddress.value;
  for await (const page of pagesAfter(state, roomId, readUntil)) {
    const index = page.findIndex((message) => countsAsUnread(message, own));
    if (index < 0) continue;
    const { eventId, clientId, timestamp } = page[index];
    if (timestamp > upTo) return undefined;
    const count = upTo < Infinity ? undefined : await countReceivedAfter(state, roomId, readUntil);
    const shown = page.filter((message) => message.timestamp <= upTo).length - index;
    return { id: eventId ?? clientId, timestamp, count, shown };
  }
  return undefined;
}
