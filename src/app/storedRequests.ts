/** What a link or a notice asked for before the chat was ready: it waits in local storage, over a sign-in if need be. */
import { ref } from "vue";
import { storeCommonRecord } from "#shared/lib/commonRecords";

/** Changes whenever something new is asked for. */
export const requestCount = ref(0);

const request = (key: string) => ({
  /** Can be watched: the count changes with every new one. */
  isWaiting: (): boolean => requestCount.value >= 0 && localStorage.getItem(key) !== null,

  set(value: string): void {
    storeCommonRecord(key, value);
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

export const storedRequests = {
  /** Address of an account to open a chat with. */
  referral: request("merelin-chat-referral"),
  /** Id of a room to join. */
  joinRoom: request("merelin-chat-join-room"),
  /** Id of a room whose notice was clicked. */
  noticeRoom: request("merelin-chat-push-room"),
  /** What another application shared, as JSON. */
  share: request("merelin-chat-share-data"),
};
