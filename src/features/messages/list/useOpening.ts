/** Where a conversation opens: at the newest message, or after an absence at the first unread one. */
import { until, useDocumentVisibility } from "@vueuse/core";
import { onScopeDispose, ref, shallowRef, watch } from "vue";
import { useChatStore } from "#entities/chat/store/index";
import { sleep } from "#shared/lib/timeout";
import type { Unread } from "./timelineItems";

/** What was missed may take so long to come; then the newest messages are better than none. */
const PATIENCE_MS = 1000;
const LOOK_AGAIN_MS = 500;
/** So often it is waited for while the server answers: it may have lost what was missed. */
const MOST_LOOKS = 20;

interface Places {
  /** The message that a search has led to; false when there is none. */
  showWanted(): Promise<boolean>;
  showUnread(): Promise<void>;
  showEnd(): Promise<void>;
  /** Leads to `missed`, unless something was sent since the conversation opened. */
  showMissed(): Promise<void>;
  /** Whether the list goes on with what arrives. */
  isFollowing(): boolean;
  /** Ends that. What it gives tells whether somebody has scrolled since. */
  stay(): () => boolean;
}

/** Each of the functions puts the list into its place, once what it needs is loaded. */
export function useOpening(roomId: string, { showWanted, showUnread, showEnd, showMissed, isFollowing, stay }: Places) {
  const chat = useChatStore();
  const { timeline } = chat;
  const unread = shallowRef<Unread>();
  /** The place is found: the messages can be seen. */
  const isOpen = ref(false);
  /** What was missed is known. What counted as read before would hide it. */
  const mayRead = ref(false);
  /** Unread messages above, when the conversation had to open at the newest ones. */
  const missed = shallowRef<{ id: string; count: number }>();
  let isEnded = false;
  onScopeDispose(() => (isEnded = true));

  async function findUnread() {
    if (isEnded) return undefined; // the account may have been left as well
    const first = await chat.findFirstUnread(roomId);
    const count = first?.count ?? (chat.activeRoom?.unreadCount || chat.getPreOpenUnreadCount(roomId) || 0);
    if (first && !isEnded) unread.value = { after: first.readUntil, count };
    return first;
  }

  /** The line may be gone just now. The chat asks until it has what was missed; without that, all of it would count as read. */
  async function findMissed() {
    for (let looks = MOST_LOOKS; looks && !isEnded && !(await chat.isUpToDate(roomId));) {
      await sleep(LOOK_AGAIN_MS);
      if (chat.syncState === "SYNCING") looks--;
    }
    return await findUnread();
  }

  /** For a conversation that was opened before the first sync, which may bring more. The line stays where it is. */
  async function countOnceSynced(): Promise<void> {
    await until(() => chat.initialSyncStatus).toBe("ready");
    if (isEnded) return;
    await chat.loadRoomMessages(roomId);
    const line = unread.value;
    const count = line && !isEnded && (await chat.countReceivedAfter(roomId, line.after));
    if (count && line === unread.value) unread.value = { ...line, count };
  }

  async function open(): Promise<void> {
    const { missedNews } = chat;
    const isEarly = chat.initialSyncStatus !== "ready";
    const firstUnread = Promise.withResolvers<void>();
    const loading = chat.loadRoomMessages(roomId, { waitForSdk: true, onFirstUnread: firstUnread.resolve });
    if (await showWanted()) return void (isOpen.value = mayRead.value = !isEnded);
    const hasUnread = chat.wasEverRead(roomId) && !!chat.getPreOpenUnreadCount(roomId);
    if (hasUnread) await Promise.race([firstUnread.promise, loading, sleep(PATIENCE_MS)]);
    const first = hasUnread ? await findUnread() : undefined;
    if (isEnded) return;
    const isShown = !!first && (await timeline.showAround(first.id)) === "shown";
    if (isEnded) return;
    if (isShown) await showUnread();
    else await showEnd();
    if (isEnded) return;
    isOpen.value = true;
    if (hasUnread && !(isShown && first.count)) {
      await Promise.race([firstUnread.promise, loading]);
      const late = isShown ? undefined : ((await findUnread()) ?? (await findMissed()));
      if (late && !isEnded) {
        missed.value = { id: late.id, count: unread.value!.count };
        if (isFollowing()) await showMissed(); // at the end all of it would count as read
      }
      await loading;
      if (unread.value) await findUnread(); // all of them can be counted
    }
    mayRead.value = !isEnded;
    if (missedNews !== chat.missedNews) await comeBack();
    if (unread.value && isEarly) await countOnceSynced();
  }

  /** Who has written after all that was missed looks for that. Calls and changes of the group have read nothing. */
  async function hasAnswered(): Promise<boolean> {
    const own = timeline.messages.findLast((one) => one.senderId === chat.accountAddress && one.type !== "system");
    return !!own && !(await chat.countReceivedAfter(roomId, own.timestamp));
  }

  /** Who comes back, to the window or with a device that has slept, finds what has arrived meanwhile in the same way. */
  async function comeBack(): Promise<void> {
    if (visibility.value !== "visible" || !mayRead.value || !isFollowing()) return;
    mayRead.value = false;
    let hasScrolled = stay();
    let news;
    do {
      news = chat.missedNews;
      await news;
      if (!(await chat.isUpToDate(roomId))) await chat.loadRoomMessages(roomId);
      let first = await findUnread();
      if (!first && !isEnded && !hasScrolled() && !(await chat.isUpToDate(roomId))) {
        await showEnd(); // what arrives meanwhile is seen
        first = await findMissed();
        if (!isFollowing()) break;
        hasScrolled = stay();
      }
      if (isEnded || hasScrolled()) break;
      if (news !== chat.missedNews) continue; // one move for all of them: a second one could not be told from scrolling
      const isShown = !!first && !(await hasAnswered()) && (await timeline.showAround(first.id)) === "shown";
      if (isEnded) return;
      if (isShown) await showUnread();
      else await showEnd();
    } while (news !== chat.missedNews);
    mayRead.value = !isEnded;
  }
  const visibility = useDocumentVisibility();
  watch([visibility, () => chat.missedNews], comeBack, { flush: "sync" }); // before any of it is shown

  return { open, isOpen, mayRead, unread, missed };
}
