/** Which messages the user has not read yet, by what is stored here. */
import { isDeletedMessage } from "#entities/chat/db/index";
import type { ChatDbKit } from "#entities/chat/kit/index";
import type { LocalMessage } from "#entities/chat/types";
import { clearedAtOf } from "../conversation/clearedHistory";
import { checkForGaps } from "../conversation/findGaps";
import { rangeAround } from "../conversation/storedRanges";
import { readHereUntil, wasEverRead } from "./readUntil";
import type { ChatState } from "../state";

const LOOKED_THROUGH = 100;

/** There is something in it to be read. */
const isToRead = (message: LocalMessage, ownAddress: string): boolean =>
  message.senderId !== ownAddress &&
  !isDeletedMessage(message) &&
  (message.type !== "system" || !!message.callInfo?.missed);

/** The stored messages, the oldest first. There may be many before one to be read: who joined and left, and what the user has written. */
async function* pagesAfter(state: ChatState, roomId: string, time: number): AsyncGenerator<LocalMessage[]> {
  let page: LocalMessage[];
  do {
    const clearedAt = clearedAtOf(state, roomId);
    page = (await state.chatDbKitRef.value?.messages.getMessagesAfter(roomId, time, LOOKED_THROUGH, clearedAt)) ?? [];
    yield page;
    time = page.at(-1)?.timestamp ?? time;
  } while (page.length === LOOKED_THROUGH);
}

export interface FirstUnread {
  id: string;
  timestamp: number;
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

/** The server may have lost what was missed, and nothing shall stay unread for ever. */
const LOST_AFTER_MS = 30_000;

/** Until when nothing is missing that was said after a time, as far as is known; that time itself where it begins with a gap. */
async function wholeAfter(kit: ChatDbKit, roomId: string, time: number, clearedAt: number): Promise<number> {
  const { after, upTo, newestGap } = await rangeAround(kit, roomId, time);
  if (after > Math.max(time, clearedAt)) return time;
  return newestGap && !newestGap.token ? newestGap.after : upTo; // what an unbegun gap lacks is not known yet
}

/** Up to when everything is read, and until when nothing that follows is missing. */
export async function findWhole(state: ChatState, roomId: string) {
  const kit = state.chatDbKitRef.value!;
  const room = state.service.getRoom(roomId);
  const isCompared = !!room && (await checkForGaps(state, room)); // before, no gap is noted
  const row = await kit.rooms.getRoom(roomId);
  const readUntil = readHereUntil(state, row);
  const isLost = Date.now() - (state.conversation.historyRefusedSince.get(roomId) ?? Infinity) > LOST_AFTER_MS;
  if (isLost || !(readUntil || wasEverRead(state, roomId)))
    return { readUntil, wholeUntil: Infinity, isCompared: false };
  const wholeUntil = await wholeAfter(kit, roomId, readUntil || Infinity, clearedAtOf(state, roomId));
  const upTo = isCompared ? wholeUntil : Math.min(wholeUntil, row?.joinedUpTo ?? Infinity);
  return { readUntil, wholeUntil: upTo, isCompared };
}

/** Nothing for a room where everything is read, that was never read in, or where what follows is still to be loaded. */
export async function findFirstUnread(state: ChatState, roomId: string): Promise<FirstUnread | undefined> {
  const kit = state.chatDbKitRef.value;
  const row = await kit?.rooms.getRoom(roomId);
  const readUntil = readHereUntil(state, row);
  if (!kit || !readUntil) return undefined;
  // it is not known whether there is a gap before what was not compared
  const wholeUntil = await wholeAfter(kit, roomId, readUntil, clearedAtOf(state, roomId));
  const upTo = Math.min(wholeUntil, row?.joinedUpTo ?? Infinity);
  const own = state.accountAddress.value;
  for await (const page of pagesAfter(state, roomId, readUntil)) {
    const at = page.findIndex((message) => isToRead(message, own));
    if (at < 0) continue;
    const { eventId, clientId, timestamp } = page[at];
    if (timestamp > upTo) return undefined;
    const count = upTo < Infinity ? undefined : await countReceivedAfter(state, roomId, readUntil);
    const shown = page.filter((message) => message.timestamp <= upTo).length - at;
    return { id: eventId ?? clientId, timestamp, count, shown };
  }
  return undefined;
}
