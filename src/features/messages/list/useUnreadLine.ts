/**
 * The line above the messages that were unread before the user looked. A chat opens with it, and it appears above messages that the user
 * has missed while the list followed the newest ones. It stays while the user reads them.
 */
import { type Ref, shallowRef, watch } from "vue";
import { serverNow } from "#entities/chat/matrix/index";
import { useChatStore } from "#entities/chat/store/index";
import { useConnectivity } from "#shared/lib/page/connectivity";
import type { Unread } from "./timelineItems";
import type { ReadMarker } from "./useReadMarker";

/** A message that arrives so late was missed: while the page was suspended, or the connection broken. */
const LATE_MS = 5000;

interface View {
  isOpen: Readonly<Ref<boolean>>;
  isHidden: Readonly<Ref<boolean>>;
  /** Whether the list follows the newest messages. */
  isAtEnd(): boolean;
  /** Or to the first unread message, if that would leave the viewport. */
  scrollToNewest(): void;
}

export function useUnreadLine(roomId: string, marker: ReadMarker, { isOpen, isHidden, isAtEnd, scrollToNewest }: View) {
  const chat = useChatStore();
  const { isOnline } = useConnectivity();
  const line = shallowRef<Unread>();
  /** Since the chat was opened, or became visible, or the device online again. Messages from before were missed. */
  let watchedSince = serverNow();
  watch([isHidden, isOnline], () => (watchedSince = serverNow()));

  /** Puts the line above messages that the user has missed. */
  function update(): void {
    const unread = marker.getUnread();
    if (!isOpen.value || chat.timeline.hasNewer || !unread.length) return;
    const [{ timestamp }] = unread;
    const isMissed = isHidden.value || timestamp < Math.max(watchedSince, serverNow() - LATE_MS);
    const isAboveLine = !!line.value && timestamp <= line.value.timestamp; // a gap was filled
    if (isAboveLine || (isMissed && isAtEnd())) line.value = { timestamp, count: unread.length };
  }

  /** Counts the messages below the line again, since more may have been loaded. */
  async function recount(): Promise<void> {
    const counted = line.value;
    const count = counted && (await chat.countReceivedAfter(roomId, counted.timestamp - 1));
    if (count && counted === line.value) line.value = { ...counted, count };
  }

  watch(
    () => chat.getReadMarker(roomId),
    (readUntil) => {
      const { timestamp = Infinity } = line.value ?? {};
      const isInList = chat.timeline.messages.some((one) => one.timestamp === timestamp); // not after a jump to another part
      // a visible list stays where the user reads
      const wasReadHere = marker.wasSeen(isHidden.value && isInList ? readUntil : timestamp);
      if (timestamp > readUntil || wasReadHere || !marker.hasAllUnread()) return;
      line.value = undefined; // read on another device
      scrollToNewest();
    },
  );

  return { line, update, recount };
}
