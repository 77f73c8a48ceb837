/** What a link or a notice asked for before the chat was ready: it waits in local storage, over a sign-in if need be. */
import { ref } from "vue";
import { storeSharedRecord } from "#entities/auth/sharedRecords";

/** Changes whenever something new is asked for. */
export const requestCount = ref(0);

const request = (key: string) => ({
  /** Can be watched: the count changes with every new one. */
  isWaiting: (): boolean => requestCount.value >= 0 && localStorage.getItem(key) !== null,

  set(value: string): void {
    storeSharedRecord(key, value);
    requestCount.value++;
  },

  peek: (): string => localStorage.getItem(key) ?? "",

  /** Hands it out once. */
  take(): string | null {
    const value = localStorage.getItem(key);
    localStorage.removeItem(key);
    return value;
  },
});

/**
 * The tab that a link has opened asks about it, though others are ready before, and another link may take its place in the record.
 * What a page has left behind is for the next one that starts.
 */
const linkRequest = (key: string) => {
  const record = request(key);
  const left = globalThis.localStorage?.getItem(key);
  let own: string | null = null;
  return {
    ...record,
    set(value: string): void {
      own = value;
      record.set(value);
    },
    take(): string | null {
      const stored = localStorage.getItem(key);
      const value = own ?? (stored === left ? stored : null);
      own = null;
      if (value === stored) record.take();
      return value;
    },
  };
};

export const storedRequests = {
  /** Address of an account to open a chat with. */
  referral: linkRequest("merelin-chat-referral"),
  /** Id of a room to join. */
  joinRoom: linkRequest("merelin-chat-join-room"),
  /** Id of a room whose notice was clicked. */
  noticeRoom: request("merelin-chat-push-room"),
  /** What another application shared, as JSON. */
  share: request("merelin-chat-share-data"),
};
