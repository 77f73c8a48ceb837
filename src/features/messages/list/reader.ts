/**
 * Where somebody stands in the messages of the open chat. It hears what happens, and answers two questions: was a message seen, and
 * where does the list go when some that are unread were not? It knows neither the page nor what is stored.
 */
import { ref } from "vue";

export type Stand =
  /** The list has no place yet. It opens where the unread messages begin, or at the end. */
  | "opening"
  /** The newest messages are in sight. All that is said from now on is seen; to what was said before, the list goes. */
  | "following"
  /** Only others are in sight. A button leads up to what was missed. */
  | "reading"
  /** The window is hidden, or what was missed is still coming in: nothing counts as seen. */
  | "away"
  /** The same for who was following, and is back: the list stands still, and then goes to where that begins. */
  | "returning";

export interface Said {
  id: string;
  timestamp: number;
  callInfo?: { callId?: string };
}

/** On a poor line the server's clock seems to be behind. */
const DOUBT_MS = 5000;

/** A call may have two records, of which one is shown. */
const keyOf = ({ id, callInfo }: Said) => callInfo?.callId ?? id;

export function createReader() {
  const stand = ref<Stand>("opening");
  const seen = new Set<string>();
  /** What was said before may have come while nobody looked on. */
  let followsSince = 0;
  /** Who looked for something, or for the newest message, is not led to what was said before. */
  let staysWith = 0;

  const isLooking = () => stand.value === "following" || stand.value === "reading";
  const isSeen = (one: Said) => seen.has(keyOf(one)) || (stand.value === "following" && one.timestamp > followsSince);

  return {
    stand,
    isLooking,
    isSeen,

    /** Nobody looks on, or it is not known yet what was missed. */
    leave(isFollowing = false): void {
      stand.value = isFollowing ? "returning" : "away";
    },
    /** Somebody looks on, and all that was missed is there. */
    resume(now: number): void {
      stand.value = "reading";
      followsSince = now + DOUBT_MS;
    },
    /** The list shows another part, or has grown. */
    move(isAtEnd: boolean, newest: number, isScrolled: boolean): void {
      if (stand.value === "returning" && isScrolled) stand.value = "away";
      if (!isLooking()) return;
      if (isAtEnd && stand.value === "reading") followsSince = Math.max(followsSince, newest);
      stand.value = isAtEnd ? "following" : "reading";
    },
    /** Of those in the list, what was said in that time was in sight or passed by. Gives whether that is news. */
    see(listed: readonly Said[], after: number, upTo: number): boolean {
      const before = seen.size;
      for (const one of listed)
        if ((one.timestamp > after && one.timestamp <= upTo) || isSeen(one)) seen.add(keyOf(one));
      return seen.size > before;
    },
    stayWith(time: number): void {
      staysWith = time;
    },

    /** With the first message that is unread, and the time of what they have written here since. */
    placeFor(first?: Said, answeredAt = 0): "unread" | "end" | "button" | undefined {
      const isMissed = !!first && !isSeen(first);
      const leads = isMissed && first.timestamp > Math.max(staysWith, answeredAt);
      if (stand.value === "opening" || stand.value === "returning") return leads ? "unread" : "end";
      if (stand.value === "following" && leads) return "unread";
      return isMissed && isLooking() ? "button" : undefined;
    },
  };
}
