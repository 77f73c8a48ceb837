/** Tells the reader what happens, the store what they have seen, and the list where it is to go. */
import { until, useDocumentVisibility, useThrottleFn, useTimeoutFn } from "@vueuse/core";
import { onScopeDispose, shallowRef, watch } from "vue";
import { serverNow } from "#entities/chat/matrix/index";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayMessage } from "#entities/chat/types";
import { sleep } from "#shared/lib/async/timeout";
import { isSystemLine } from "../bubble/index";
import type { Place } from "./holdPlace";
import { createReader, type Said } from "./reader";
import { keyOf, type ListItem, type Unread } from "./timelineItems";

/** What was missed may take so long to come; then the newest messages are better than none. */
const PATIENCE_MS = 1000;
const LONG_PATIENCE_MS = 5000;
const REPORT_MS = 2000;
const AGAIN_MS = 1000;
/** Where the list is only for a moment, on its way to another place, nobody sees anything. */
const LOOK_MS = 50;

interface FirstUnread extends Unread {
  id: string;
}

interface List {
  items(): readonly ListItem[];
  place(): Place;
  /** The message that a search has led to; false when there is none. */
  showWanted(): Promise<boolean>;
  showUnread(): Promise<void>;
  showEnd(): Promise<void>;
}

export function useReader(roomId: string, { items, place, showWanted, showUnread, showEnd }: List) {
  const chat = useChatStore();
  const { timeline } = chat;
  const visibility = useDocumentVisibility();
  const reader = createReader();
  const openedAt = serverNow();
  /** An own message that still waited to be sent when the window was hidden. */
  let leftWaiting: string | undefined;
  /** Nothing tells where the unread messages begin: with what is said from now on. */
  const isNew = !chat.wasEverRead(roomId);
  /** Where the line stands above what was unread. */
  const unread = shallowRef<Unread>();
  /** Unread messages above, where somebody is at another place. */
  const missed = shallowRef<FirstUnread>();
  /** When the last one in sight was said. */
  let newest = 0;
  /** The same for all that was in sight since they were led to the unread ones: some of it may still have to be told. */
  let furthest = 0;
  let isTold = true;
  let absences = 0;
  const readUntil = () => chat.storedRoomMap.get(roomId)?.lastReadInboundTs ?? 0;
  /** Up to when they had read as they left the rest for what they looked for: until they read on, the way back reads nothing. */
  let leftAt = -1;
  const isVisiting = () => readUntil() <= leftAt;
  /** In the chat that was open before. */
  const missedBefore = chat.missedNews;
  let isEnded = false;

  const isOfOthers = (message: DisplayMessage) => message.senderId !== chat.accountAddress && !isSystemLine(message);

  async function findUnread(): Promise<FirstUnread | undefined> {
    if (isEnded) return undefined; // the account may have been left as well
    const first = await chat.findFirstUnread(roomId);
    const count = first?.count ?? (chat.activeRoom?.unreadCount || chat.getPreOpenUnreadCount(roomId) || 0);
    return first && !isEnded ? { id: first.id, timestamp: first.timestamp, count } : undefined;
  }

  /** There may be more of them by now. The line stays where it is. */
  async function countAnew(): Promise<void> {
    const line = unread.value;
    const count = line && !isEnded && (await chat.countReceivedAfter(roomId, line.timestamp - 1));
    if (count && line === unread.value) unread.value = { ...line, count };
  }

  const lastAnswer = () =>
    timeline.messages.findLast((one) => one.senderId === chat.accountAddress && one.type !== "system");

  /**
   * When the server took what was written here since: others may have written before it went out. What is on its way comes last; but who
   * has been away since looks for what was said meanwhile, whenever it went out.
   */
  async function findAnswerTime(): Promise<number> {
    const answer = lastAnswer();
    if (!answer || answer.timestamp <= openedAt || keyOf(answer) === leftWaiting) return 0;
    return (await chat.chatDbKitRef?.messages.getServerTime(answer.id)) ?? Infinity;
  }

  async function showFrom(first: FirstUnread): Promise<boolean> {
    unread.value = first;
    leftAt = -1;
    furthest = 0;
    place().stay();
    noteChange();
    if ((await timeline.showAround(first.id)) !== "shown" || isEnded) return false;
    missed.value = undefined;
    await showUnread();
    return true;
  }

  /** In a new chat that somebody looks at, all that was said before. What has come since may be out of sight. */
  function passEarlier(): void {
    if (!isNew || isEnded || visibility.value === "hidden") return;
    const last = timeline.messages.findLast((one) => isOfOthers(one) && one.timestamp <= openedAt);
    if (last) void chat.advanceInboundWatermark(roomId, last.timestamp);
  }

  /** Gives whether there was a place to lead to. */
  async function lead(first?: FirstUnread): Promise<boolean> {
    const where = reader.placeFor(first, first && (await findAnswerTime()));
    if (where === "button") {
      const row = items().findIndex((item) => "message" in item && item.message.id === first!.id);
      if (row >= place().rowAt(0)) return false; // who reads on comes to it
      missed.value = unread.value = first;
    } else if (where === "end" || (where && !(await showFrom(first!)))) {
      if (!isEnded) await showEnd();
    }
    return !!where;
  }

  async function open(): Promise<void> {
    const isEarly = chat.initialSyncStatus !== "ready";
    const firstUnread = Promise.withResolvers<void>();
    const loading = chat.loadRoomMessages(roomId, { waitForSdk: true, onFirstUnread: firstUnread.resolve });
    if (await showWanted()) return void hearAgain();
    const hasUnread = chat.wasEverRead(roomId) && !!chat.getPreOpenUnreadCount(roomId);
    if (hasUnread) await Promise.race([firstUnread.promise, loading, sleep(PATIENCE_MS)]);
    await lead(hasUnread ? await findUnread() : undefined);
    passEarlier();
    void hearAgain();
    await loading;
    passEarlier();
    await countAnew();
    if (!isEarly || isEnded) return;
    await until(() => chat.initialSyncStatus).toBe("ready"); // the first sync may bring more
    if (isEnded) return;
    await chat.loadRoomMessages(roomId);
    await countAnew();
  }

  /** Who comes back, to the window or with a device that has slept, is led to what has arrived meanwhile once all of it is known. */
  async function takeIn(isBack: boolean): Promise<void> {
    let news;
    do {
      news = chat.missedNews;
      if (news !== missedBefore) await news;
      if (isBack && !(await chat.isUpToDate(roomId)))
        await Promise.race([chat.loadRoomMessages(roomId), sleep(LONG_PATIENCE_MS)]);
    } while (news !== chat.missedNews && !isEnded);
    if (reader.stand.value === "returning") await lead(await findUnread());
  }

  async function hearAgain(isBack = false): Promise<void> {
    if (isEnded) return;
    const absence = ++absences;
    reader.leave(isBack);
    if (isBack) place().stay(); // until it is known where to go
    await Promise.allSettled([takeIn(isBack)]); // else one failure would end all reading here
    if (isEnded || absence !== absences) return;
    if (visibility.value === "hidden") return reader.leave();
    reader.resume(serverNow());
    noteChange();
  }

  async function tell(): Promise<void> {
    if (isTold || !newest) return;
    isTold = true;
    const upTo = newest;
    const isSeen = (one: Said) => reader.isSeen(one) || (isNew && one.timestamp <= openedAt);
    const isRead = await chat.advanceInboundWatermark(roomId, upTo, isSeen);
    if (isRead && missed.value && missed.value.timestamp <= upTo) missed.value = undefined; // maybe on another device
    if (isRead || isEnded) return;
    isTold = false;
    if (reader.isLooking() && !(await lead(await findUnread())) && !isEnded) lookAgain.start();
  }
  const tellSoon = useThrottleFn(tell, REPORT_MS, true);

  function look(): void {
    if (!reader.isLooking()) return;
    const { messages } = timeline;
    /** What says nothing has no row, and is passed with the next one. An old text that still waits to be sent may stand last. */
    const times = items().map((item) => ("message" in item ? item.message.timestamp : 0));
    const timeAbove = (row: number) => Math.max(0, ...times.slice(0, row));
    const [first, last] = place().passedRows();
    const upTo = timeAbove(last + 1);
    if (reader.see(messages, timeAbove(first), upTo)) isTold = false;
    const passed = messages.findLast((one) => isOfOthers(one) && one.timestamp <= upTo);
    // where nobody else has written yet, what comes next is unread
    newest = passed?.timestamp ?? (chat.wasEverRead(roomId) ? 0 : upTo);
    furthest = Math.max(furthest, newest);
    if (reader.stand.value === "following")
      void tell(); // nothing newer can follow soon, and the newest shall not count as unread any longer
    else void tellSoon();
  }
  const lookSoon = useTimeoutFn(look, LOOK_MS, { immediate: false });
  const lookAgain = useTimeoutFn(look, AGAIN_MS, { immediate: false });

  /** To be called whenever other messages may be in sight. */
  function noteChange(scrolledBy = 0): void {
    reader.move(place().isAtEnd.value, timeline.messages.at(-1)?.timestamp ?? 0, !!scrolledBy);
    if (!lookSoon.isPending.value) lookSoon.start();
  }

  /** Somebody has gone on to the newest message, past all that is there. */
  function passAll(isOnTheWay = true): void {
    if (reader.stand.value === "opening") return reader.stayWith(openedAt); // nothing was there yet
    const last = timeline.messages.findLast(isOfOthers);
    const isPassed = isOnTheWay && !missed.value && !isVisiting(); // what is unread further up was not
    leftAt = -1;
    reader.stayWith(last?.timestamp ?? 0); // on a broken line, more may have been said by now
    if (last && isPassed && reader.isLooking()) void chat.advanceInboundWatermark(roomId, last.timestamp);
  }

  /** The button to the newest message was pressed. Who only comes back from what they looked for has yet to read the rest. */
  function readAll(): void {
    if (isVisiting()) return;
    void chat.markRoomAsRead(roomId); // also what is still loading
    missed.value = undefined;
  }

  function noteAbsence(): void {
    const isHidden = visibility.value === "hidden";
    if (isHidden) {
      const answer = lastAnswer();
      if (answer?.id === answer?._key) leftWaiting = answer?.id; // it may go out before they are back
      void tell(); // a phone that is locked may not work on for long
    }
    const isWaiting = ["opening", "returning"].includes(reader.stand.value);
    if (!isWaiting) void hearAgain(!isHidden && place().isAtEnd.value);
  }
  watch([visibility, () => chat.missedNews], noteAbsence, { flush: "sync" });
  onScopeDispose(() => {
    isEnded = true;
    void tell();
    reader.leave();
  });
  function visit(): void {
    reader.stayWith(serverNow());
    leftAt = chat.activeRoom?.unreadCount ? Math.max(furthest, readUntil()) : -1;
  }
  return { stand: reader.stand, open, unread, missed, showFrom, noteChange, passAll, readAll, visit };
}
