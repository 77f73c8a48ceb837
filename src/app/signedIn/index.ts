/** The signed-in account, without the chat engine: that is loaded only for signed-in users. */
import { SessionManager } from "#entities/auth/sessions/index";
import { useStoredValue } from "#shared/lib/storage/storedValue";

const sessions = new SessionManager();

export const signedInAccount = (): string | null => sessions.getActiveAddress();

export const isSignedIn = (): boolean => signedInAccount() !== null;

/** Loads the code for signed-in users while the accounts are still being read, if a user was signed in last time. */
export function prefetchSignedIn(): void {
  if (useStoredValue("activeAccount").value) loadSignedIn().catch(() => {}); // the page itself reports failures
}

export const loadSignedIn = () => import("./signedIn");

const loadLibrary = () => import("#entities/chat/matrix/library");
const loadChatPage = () => import("#pages/chat/ChatPage.vue");
let prefetching: Promise<unknown> | undefined;

/** Loads the next pages while the user still types the recovery phrase, or writes it down. */
export function prefetchForNewcomer(isRegistering: boolean): void {
  const loads = [loadSignedIn(), isRegistering && import("./RegistrationProgress.vue"), loadChatPage()];
  prefetching = Promise.allSettled(loads); // the page itself reports failures
  void prefetching.then(loadLibrary).catch(() => {}); // the first screen doesn't need it
}

/** The sign-in page stays until the code for the chat page is loaded. */
export async function openChatPage() {
  await prefetching;
  return loadChatPage();
}
