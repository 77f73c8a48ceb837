/**
 * Decides which messages of the open chat are read: all up to the newest one that was in the viewport. That is one time for each chat, the
 * read marker, which the store keeps. It only moves forward, and does not pass a gap in the history.
 *
 * The list may have only a part of the history, and messages may be missing in it. So two more times are kept here:
 *
 * - `unreadFrom`: no message before it is unread, whether it is in the list or not
 * - `seenUntil`: all messages in the list up to it were seen. The marker follows once none is missing between them.
 */
import { countsAsUnread } from "#entities/chat/db/index";
import { serverNow } from "#entities/chat/matrix/index";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayMessage } from "#entities/chat/types";
import { isSystemLine } from "../bubble/index";
import type { ScrollAnchor } from "./scrollAnchor";
import type { ListItem } from "./timelineItems";

/** In a burst, the list doesn't scroll past messages that nobody can have read yet, even if they count as read. */
const READING_MS = 500;

export interface List {
  items(): readonly ListItem[];
  anchor(): ScrollAnchor;
}

export function useReadMarker(roomId: string, { items, anchor }: List) {
  const chat = useChatStore();
  const { timeline } = chat;
  let unreadFrom = chat.wasEverRead(roomId) ? 0 : serverNow();
  let seenUntil = 0;

  const marker = () => chat.getReadMarker(roomId);
  const moveMarker = (time: number) => chat.advanceInboundWatermark(roomId, Math.min(time, timeline.completeUntil));
  /** No message in the list up to this time is unread. */
  const readUntil = () => Math.max(seenUntil, unreadFrom - 1, marker());
  /** If not, unread messages may be missing above the first one in the list. */
  const hasAllUnread = () =>
    !timeline.hasOlder || timeline.messages[0]?.timestamp <= Math.max(unreadFrom, marker() + 1);

  const isReceived = (message: DisplayMessage) => message.senderId !== chat.accountAddress && !isSystemLine(message);
  const isUnread = (message: DisplayMessage, after: number) =>
    message.timestamp > after && countsAsUnread(message, chat.accountAddress);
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

  /** The user goes past all messages up to this time, even if some have only just arrived, or were never in the viewport. */
  function readPast(time: number): void {
    moveMarker(time);
    if (!hasAllUnread()) return;
    seenUntil = Math.max(seenUntil, time);
    unreadFrom = Math.max(unreadFrom, marker() + 1);
  }

  /** With `isFromJump`, the user scrolls on from a message that they have jumped to: all above it are read, too. */
  function readViewport(scrolledBy: number, isFromJump: boolean): void {
    const newest = newestInView();
    if (isFromJump) return readPast(newest);
    if (!hasAllUnread()) return;
    if (!isUnreadAbove(scrolledBy)) seenUntil = Math.max(seenUntil, newest);
    moveMarker(seenUntil);
  }

  /** Messages that fill a gap are unread, and so are all after them. Returns whether there are any. */
  function checkForLate(messages: readonly DisplayMessage[], previous: readonly DisplayMessage[]): boolean {
    const known = new Set(previous.map(({ id }) => id));
    const late = messages.find((one) => isUnread(one, marker()) && !known.has(one.id));
    if (!marker() || !late || late.timestamp > readUntil()) return false;
    seenUntil = Math.min(seenUntil, late.timestamp - 1);
    unreadFrom = 0;
    return true;
  }

  /** The store has looked in the whole history. `first` is undefined if all is read, nothing ever was, or messages are missing. */
  function setFirstUnread(first?: { timestamp: number }): void {
    if (first) unreadFrom = first.timestamp;
    else if (!marker()) unreadFrom = serverNow();
    else if (timeline.completeUntil === Infinity)
      unreadFrom = Math.max(0, ...timeline.messages.map(({ timestamp }) => timestamp)) + 1; // the last may be an old unsent one
  }

  /** Index of the first row with an unread message, or of the line and day above it. The list doesn't scroll past it by itself. */
  function firstUnreadRow(): number {
    if (!hasAllUnread()) return -1;
    let row = firstUnreadAfter(Math.max(unreadFrom - 1, Math.min(readUntil(), serverNow() - READING_MS)));
    while (["unread", "day"].includes(items()[row - 1]?.kind)) row--;
    return row;
  }

  return {
    hasAllUnread,
    getUnread: () => (hasAllUnread() ? timeline.messages.filter((one) => isUnread(one, readUntil())) : []),
    firstUnreadRow,
    wasSeen: (time: number) => time <= seenUntil,
    /** Whether the viewport shows messages after unread ones that may be missing above the list. */
    isPastUnread: () => !hasAllUnread() && newestInView() > marker(),
    /** Whether the viewport is where the user has read to. */
    isInView: () => hasAllUnread() && !isUnreadAbove() && newestInView() >= Math.max(seenUntil, marker()),
    readViewport,
    readAll: () => readPast(timeline.messages.findLast(isReceived)?.timestamp ?? 0),
    setFirstUnread,
    checkForLate,
  };
}

export type ReadMarker = ReturnType<typeof useReadMarker>;
