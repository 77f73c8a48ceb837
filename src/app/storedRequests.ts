/** Requests of links and notifications that wait in local storage until the chat is ready, also during a sign-in. */
import { ref } from "vue";
import { storeSharedRecord } from "#entities/auth/sharedRecords";

/** Increases with every new request, so that components can watch it. */
export const requestCount = ref(0);

const createRequest = (key: string) => ({
  isWaiting(): boolean {
    void requestCount.value; // makes the caller reactive to new requests
    return localStorage.getItem(key) !== null;
  },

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
 * The request of a link is handled by the tab that the link has opened, even if another tab is ready sooner, or if a second link has
 * overwritten the stored record. A request that is already stored when a page starts is handled by that page.
 */
const createLinkRequest = (key: string) => {
  const record = createRequest(key);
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
  referral: createLinkRequest("merelin-chat-referral"),
  /** The id of a room to join. */
  joinRoom: createLinkRequest("merelin-chat-join-room"),
  /** The id of the room whose notification was clicked. */
  notifiedRoom: createRequest("merelin-chat-push-room"),
  /** Content that another application has shared, as JSON. */
  share: createRequest("merelin-chat-share-data"),
};
