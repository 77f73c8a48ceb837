/** Which messages the user has not read yet, by what is stored here. */
import { isDeletedMessage } from "#entities/chat/db/index";
import type { LocalMessage } from "#entities/chat/types";
import { clearedAtOf } from "../conversation/clearedHistory";
import { rangeAround } from "../conversation/storedRanges";
import { getReadMarker } from "./readMarker";
import type { ChatState } from "../state";

const PAGE_SIZE = 100;

/** There is something in it to be read. */
const countsAsUnread = (message: LocalMessage, ownAddress: string): boolean =>
  message.senderId !== ownAddress &&
  !isDeletedMessage(message) &&
  (message.type !== "system" || !!message.callInfo?.missed);

/** The stored messages, the oldest first. There may be many before one to be read: who joined and left, and what the user has written. */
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
  /** Missing as long as some of them are still at the server. */
  count?: number;
  /** How many messages can be shown from there on without a gap; no more than `PAGE_SIZE` are counted. */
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
 * Up to this time, no message is missing after the last read one, as far as is known. Before a room is compared with the client, its
 * row has the time; a gap of which nothing was loaded yet may reach up to the newest message.
 */
export async function findCompleteUntil(state: ChatState, roomId: string): Promise<number> {
  const kit = state.chatDbKitRef.value!;
  const readUntil = getReadMarker(state, roomId);
  const isGapless = () => kit.eventWriter.gaplessRooms.hasNoGap(roomId);
  const wasGapless = isGapless();
  const [row, range] = await Promise.all([kit.rooms.getRoom(roomId), rangeAround(kit, roomId, readUntil)]);
  if (!readUntil) return Infinity;
  const { after, upTo, newestGap } = range;
  if (after > Math.max(readUntil, clearedAtOf(state, roomId))) return readUntil;
  const isGapOpen = newestGap && !newestGap.token;
  const knownUntil = wasGapless && isGapless() ? Infinity : (row?.joinedUpTo ?? Infinity);
  return Math.min(knownUntil, isGapOpen ? newestGap.after : upTo);
}

/** Nothing for a room where everything is read, that was never read in, or where what follows is still to be loaded. */
export async function findFirstUnread(state: ChatState, roomId: string): Promise<FirstUnread | undefined> {
  const kit = state.chatDbKitRef.value;
  const row = await kit?.rooms.getRoom(roomId);
  const readUntil = getReadMarker(state, roomId, row);
  if (!kit || !readUntil) return undefined;
  const upTo = await findCompleteUntil(state, roomId);
  const own = state.accountAddress.value;
  for await (const page of pagesAfter(state, roomId, readUntil)) {
    const at = page.findIndex((message) => countsAsUnread(message, own));
    if (at < 0) continue;
    const { eventId, clientId, timestamp } = page[at];
    if (timestamp > upTo) return undefined;
    const count = upTo < Infinity ? undefined : await countReceivedAfter(state, roomId, readUntil);
    const shown = page.filter((message) => message.timestamp <= upTo).length - at;
    return { id: eventId ?? clientId, timestamp, count, shown };
  }
  return undefined;
}
