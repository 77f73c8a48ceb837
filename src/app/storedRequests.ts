/** What a link asked for before the chat was ready: it waits in local storage, over a sign-in if need be. */
const request = (key: string) => ({
  set: (value: string) => localStorage.setItem(key, value),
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
};
