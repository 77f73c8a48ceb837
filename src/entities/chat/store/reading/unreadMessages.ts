/** Finds unread messages in the database. */
import { countsAsUnread } from "#entities/chat/db/index";
import type { LocalMessage } from "#entities/chat/types";
import { clearedAtOf } from "../conversation/clearedHistory";
import { getReadMarker } from "./readMarker";
import type { ChatState } from "../state";

const PAGE_SIZE = 100;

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

/** No message is missing between the read marker and this time. */
export async function findCompleteUntil(state: ChatState, roomId: string): Promise<number> {
  const readUntil = getReadMarker(state, roomId);
  return readUntil ? await state.chatDbKitRef.value!.history.completeUntil(roomId, readUntil) : Infinity;
}

/** Undefined if everything is read, the room was never read, or messages may be missing before the first unread one. */
export async function findFirstUnread(state: ChatState, roomId: string): Promise<FirstUnread | undefined> {
  const kit = state.chatDbKitRef.value;
  const row = await kit?.rooms.getRoom(roomId);
  // another tab may have moved the stored marker; the user may have rejoined the group, which is not stored yet
  const readUntil = Math.max(getReadMarker(state, roomId, row), getReadMarker(state, roomId));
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
