/** Requests of links and notifications that wait in local storage until the chat is ready, also during a sign-in. */
import { ref } from "vue";
import { storeSharedRecord } from "#entities/auth/sharedRecords";

/** Increases with every new request, so that components can watch it. */
export const requestCount = ref(0);

const request = (key: string) => ({
  /** Reactive, since it reads `requestCount`. */
  isWaiting: (): boolean => requestCount.value >= 0 && localStorage.getItem(key) !== null,

  set(value: string): void {
    storeSharedRecord(key, value);
    requestCount.value++;
  },

  peek: (): string => localStorage.getItem(key) ?? "",

  /** Returns the request and removes it. */
  take(): string | null {
    const value = localStorage.getItem(key);
    localStorage.removeItem(key);
    return value;
  },
});

/**
 * The request of a link belongs to the tab that the link has opened, although other tabs may be ready sooner, and a second link may
 * overwrite the stored record. A request that an earlier page has left is for the next page that starts.
 */
const linkRequest = (key: string) => {
  const record = request(key);
  const storedAtStart = globalThis.localStorage?.getItem(key);
  let own: string | null = null;
  return {
    ...record,
    set(value: string): void {
      own = value;
      record.set(value);
    },
    take(): string | null {
      const stored = localStorage.getItem(key);
      const value = own ?? (stored === storedAtStart ? stored : null);
      own = null;
      if (value === stored) record.take();
      return value;
    },
  };
};

export const storedRequests = {
  /** The address of a person to open a chat with. */
  referral: linkRequest("merelin-chat-referral"),
  /** The id of a room to join. */
  joinRoom: linkRequest("merelin-chat-join-room"),
  /** The id of the room whose notification was clicked. */
  notifiedRoom: request("merelin-chat-push-room"),
  /** Content that another application has shared, as JSON. */
  share: request("merelin-chat-share-data"),
};
