/** Where a conversation opens: at the newest message, or after an absence at the first unread one. */
import { until } from "@vueuse/core";
import { onScopeDispose, ref, shallowRef } from "vue";
import { serverNow } from "#entities/chat/matrix/index";
import { useChatStore } from "#entities/chat/store/index";
import { sleep } from "#shared/lib/timeout";
import type { Unread } from "./timelineItems";

/** What was missed may take so long to come; then the newest messages are better than none. */
const PATIENCE_MS = 1000;
const LONG_PATIENCE_MS = 5000;

interface FirstUnread extends Unread {
  id: string;
}

interface Places {
  /** The message that a search has led to; false when there is none. */
  showWanted(): Promise<boolean>;
  showUnread(): Promise<void>;
  showEnd(): Promise<void>;
  /** Whether the list goes on with what arrives. */
  isFollowing(): boolean;
  /** Ends that. What it gives tells whether somebody has scrolled since. */
  stay(): () => boolean;
  /** Whether a message is further up than what is on the screen. */
  isAbove(id: string): boolean;
  /** All that is there counts as read, or what was said until then. */
  passAll(saidUntil?: number): void;
}

/** Each of the functions puts the list into its place, once what it needs is loaded. */
export function useOpening(
  roomId: string,
  { showWanted, showUnread, showEnd, isFollowing, stay, isAbove, passAll }: Places,
) {
  const chat = useChatStore();
  const { timeline } = chat;
  const unread = shallowRef<Unread>();
  /** The place is found: the messages can be seen. */
  const isOpen = ref(false);
  /** Unread messages above, where somebody is at another place. */
  const missed = shallowRef<FirstUnread>();
  const openedAt = serverNow();
  /** Who looked for something else, or for the newest message, is not led to what was unread before. */
  let passedUntil = 0;
  /** It is not known yet what was missed. */
  const isReturning = ref(false);
  let isEnded = false;
  onScopeDispose(() => (isEnded = true));

  async function findUnread() {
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

  async function open(): Promise<void> {
    const isNew = !chat.wasEverRead(roomId); // nothing tells where the unread messages begin
    const isEarly = chat.initialSyncStatus !== "ready";
    const firstUnread = Promise.withResolvers<void>();
    const loading = chat.loadRoomMessages(roomId, { waitForSdk: true, onFirstUnread: firstUnread.resolve });
    if (await showWanted()) {
      passedUntil = openedAt;
      return void (isOpen.value = !isEnded);
    }
    const hasUnread = chat.wasEverRead(roomId) && !!chat.getPreOpenUnreadCount(roomId);
    if (hasUnread) await Promise.race([firstUnread.promise, loading, sleep(PATIENCE_MS)]);
    const first = hasUnread ? await findUnread() : undefined;
    await showFromOrEnd(first);
    if (isEnded) return;
    isOpen.value = true;
    if (isNew) passAll();
    await loading;
    if (isNew && !isEnded) passAll(openedAt); // what has come since may be out of sight
    await countAnew();
    if (!isEarly) return;
    await until(() => chat.initialSyncStatus).toBe("ready"); // the first sync may bring more
    if (isEnded) return;
    await chat.loadRoomMessages(roomId);
    await countAnew();
  }

  async function showFrom(first: FirstUnread): Promise<boolean> {
    unread.value = first;
    stay();
    if ((await timeline.showAround(first.id)) !== "shown" || isEnded) return false;
    missed.value = undefined;
    await showUnread();
    return true;
  }

  /**
   * What came later than the newest messages, or while nobody looked. Who follows these is led to it. False as long as it is not known
   * where it begins, or all of it was said after `followedSince`.
   */
  async function showMissed(followedSince = Infinity): Promise<boolean> {
    const first = await findUnread();
    if (!first || first.timestamp > followedSince) return false;
    if (isFollowing() && !(await isPassed(first))) await showFromOrEnd(first);
    else if (isAbove(first.id)) missed.value = unread.value = first;
    else return false; // who reads on comes to it
    return true;
  }

  function passOver(): void {
    const newest = timeline.messages.findLast(({ senderId }) => senderId !== chat.accountAddress);
    passedUntil = newest?.timestamp ?? 0; // on a broken line, more may have been said by now
    if (!missed.value) passAll(); // what is unread further up was not passed by
  }

  /** Who has written since stays with that, too, though others wrote before it went out: a button leads up to them. */
  async function isPassed({ timestamp }: FirstUnread): Promise<boolean> {
    if (timestamp <= passedUntil) return true;
    const answer = timeline.messages.findLast((one) => one.senderId === chat.accountAddress && one.type !== "system");
    if (!answer || answer.timestamp <= openedAt) return false;
    const sentAt = await chat.chatDbKitRef?.messages.getServerTime(answer.id);
    return timestamp <= (sentAt ?? Infinity); // what is on its way comes after all that is there
  }

  async function showFromOrEnd(first?: FirstUnread): Promise<void> {
    const isShown = !!first && (await showFrom(first));
    if (!isShown && !isEnded) await showEnd();
  }

  /**
   * Who comes back, to the window or with a device that has slept, finds what has arrived meanwhile where it begins. The list stands
   * still until that is known.
   */
  async function comeBack(): Promise<void> {
    const hasScrolled = stay();
    isReturning.value = true;
    let news;
    do {
      news = chat.missedNews;
      await news;
      if (!(await chat.isUpToDate(roomId)))
        await Promise.race([chat.loadRoomMessages(roomId), sleep(LONG_PATIENCE_MS)]);
    } while (news !== chat.missedNews && !isEnded);
    if (!hasScrolled()) {
      const first = await findUnread();
      await showFromOrEnd(first && !(await isPassed(first)) ? first : undefined);
    }
    isReturning.value = false;
  }

  return { open, isOpen, isReturning, unread, missed, showFrom, showMissed, passOver, comeBack };
}
