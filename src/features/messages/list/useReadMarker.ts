/**
 * Decides which messages of the open chat are read: all up to the newest one that was in the viewport. That is one time for each chat, the
 * read marker. It only moves forward, and does not pass a gap in the history.
 */
import { serverNow } from "#entities/chat/matrix/index";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayMessage } from "#entities/chat/types";
import { isSystemLine } from "../bubble/index";
import type { ScrollAnchor } from "./scrollAnchor";
import type { ListItem } from "./timelineItems";

/** In a burst, the list doesn't scroll past messages that nobody can have read yet. */
const READING_MS = 500;

export interface List {
  items(): readonly ListItem[];
  anchor(): ScrollAnchor;
}

export function useReadMarker(roomId: string, { items, anchor }: List) {
  const chat = useChatStore();
  const { timeline } = chat;
  /** All messages in the list up to this time were in the viewport. The marker follows once none is missing between them. */
  let seenUntil = 0;
  /**
   * No message up to this time is unread, whether it is in the list or not: the store has found none, the user has gone past them, or
   * the chat was never read before.
   */
  let knownReadUntil = chat.wasEverRead(roomId) ? 0 : serverNow();

  const getTime = () => chat.getReadMarker(roomId);
  const move = (time: number) => chat.advanceInboundWatermark(roomId, Math.min(time, timeline.completeUntil));
  /** No message in the list up to this time is unread. */
  const readUntil = () => Math.max(seenUntil, knownReadUntil, getTime());
  /** Whether the list reaches back to the marker. If not, unread messages may be missing above its first one. */
  const isInList = () =>
    !timeline.hasOlder || timeline.messages[0]?.timestamp <= Math.max(knownReadUntil, getTime()) + 1;

  const isReceived = (message: DisplayMessage) => message.senderId !== chat.accountAddress && !isSystemLine(message);
  const isUnread = (message: DisplayMessage, after: number) =>
    message.timestamp > after &&
    isReceived(message) &&
    !message.deleted &&
    (!message.callInfo || !!message.callInfo.missed);
  const firstUnreadAfter = (time: number) =>
    items().findIndex((item) => "message" in item && isUnread(item.message, time));

  /** Time of the newest message above the lower edge of the viewport. It need not be the last: an old unsent one may follow. */
  function newestInView(): number {
    const wasEverRead = chat.wasEverRead(roomId); // else own messages count, too: what comes after them is unread
    const above = items().slice(0, anchor().lastVisibleRow() + 1);
    const messages = above.flatMap((item) => ("message" in item ? [item.message] : []));
    return Math.max(0, ...messages.filter((one) => !wasEverRead || isReceived(one)).map(({ timestamp }) => timestamp));
  }

  /**
   * Whether unread messages are above the viewport, as after a jump or when a gap was filled. Those that the user has just scrolled
   * past don't count.
   */
  function isUnreadAbove(scrolledBy = 0): boolean {
    const row = firstUnreadAfter(readUntil());
    return row >= 0 && row < anchor().rowAt(-Math.max(0, scrolledBy));
  }

  /** With `isFromJump`, the user scrolls on from a message that they have jumped to: all above it are read, too. */
  function readView(scrolledBy: number, isFromJump: boolean): void {
    const newest = newestInView();
    if (isFromJump) move(newest);
    if (!isInList()) return;
    if (isFromJump || !isUnreadAbove(scrolledBy)) seenUntil = Math.max(seenUntil, newest);
    move(seenUntil);
  }

  /** The user goes past all messages of the list, even if they have only just arrived. */
  function readAll(): void {
    const newest = timeline.messages.findLast(isReceived)?.timestamp ?? 0;
    move(newest);
    if (!isInList()) return;
    seenUntil = Math.max(seenUntil, newest);
    knownReadUntil = Math.max(knownReadUntil, getTime());
  }

  /** Messages that fill a gap are unread, and so are all after them. Returns whether there are any. */
  function checkForLate(messages: readonly DisplayMessage[], previous: readonly DisplayMessage[]): boolean {
    const known = new Set(previous.map(({ id }) => id));
    const late = messages.find((one) => isUnread(one, getTime()) && !known.has(one.id));
    if (!getTime() || !late || late.timestamp > readUntil()) return false;
    seenUntil = Math.min(seenUntil, late.timestamp - 1);
    knownReadUntil = 0;
    return true;
  }

  /** Index of the first row with an unread message, or of the line and day above it. The list doesn't scroll past it by itself. */
  function firstUnreadRow(): number {
    if (!isInList()) return -1;
    let row = firstUnreadAfter(Math.max(knownReadUntil, Math.min(readUntil(), serverNow() - READING_MS)));
    while (["unread", "day"].includes(items()[row - 1]?.kind)) row--;
    return row;
  }

  return {
    getTime,
    /** The unread messages in the list, if none can be missing before them. */
    getUnread: () => (isInList() ? timeline.messages.filter((one) => isUnread(one, readUntil())) : []),
    wasSeen: (time: number) => time <= seenUntil,
    /** Whether the viewport is where the user has read to. */
    isInView: () => isInList() && !isUnreadAbove() && newestInView() >= Math.max(seenUntil, getTime()),
    /** Whether unread messages are missing above the list, and can be loaded now. */
    isBehindList: () => !isInList() && timeline.completeUntil === Infinity && newestInView() > getTime(),
    firstUnreadRow,
    readView,
    readAll,
    /** For messages that are not unread although nobody has seen them. */
    noteRead: (time: number) => void (knownReadUntil = time),
    checkForLate,
  };
}

export type ReadMarker = ReturnType<typeof useReadMarker>;
