/**
 * Each tab in which an account's chat runs holds a shared lock. A logout waits until all of them have ended the chat: one may
 * be in a call, and the server accepts its hang-up only while the access token is valid.
 */
const LOCK_TIMEOUT_MS = 3000;

const lockName = (address: string) => `kavro-chat:chat of ${address}`;

/** Holds the lock until `chatEnded` resolves. */
export function holdChatLock(address: string, chatEnded: Promise<void>): void {
  navigator.locks?.request(lockName(address), { mode: "shared" }, () => chatEnded).catch(() => {});
}

/** The timeout is for tabs that the system has suspended. */
export async function waitForChatTabs(address: string): Promise<void> {
  const signal = AbortSignal.timeout(LOCK_TIMEOUT_MS);
  await navigator.locks?.request(lockName(address), { signal }, () => {}).catch(() => {});
}
