/** Who is signed in, without the chat engine that comes along once somebody is. */
import { SessionManager } from "#entities/auth/sessions/index";
import { useStoredValue } from "#shared/lib/storage/storedValue";

const sessions = new SessionManager();

export const signedInAccount = (): string | null => sessions.getActiveAddress();

export const isSignedIn = (): boolean => signedInAccount() !== null;

/** Somebody was signed in when this page was last open: what they need is fetched while their accounts are being read. */
export function fetchAhead(): void {
  if (useStoredValue("activeAccount").value) loadSignedIn().catch(() => {}); // the page itself tells of failures
}

export const loadSignedIn = () => import("./signedIn");

const loadLibrary = () => import("#entities/chat/matrix/library");
const loadChatPage = () => import("#pages/chat/ChatPage.vue");
let forNewcomer: Promise<unknown> | undefined;

/** What shows after a sign-in or a registration comes while the newcomer types the words, or writes them down. */
export function fetchForNewcomer(isRegistering: boolean): void {
  const loads = [loadSignedIn(), isRegistering && import("./RegistrationProgress.vue"), loadChatPage()];
  forNewcomer = Promise.allSettled(loads); // the page itself tells of failures
  void forNewcomer.then(loadLibrary).catch(() => {}); // the first screen doesn't wait for it
}

/** Who was quicker stays where they are until there is something to see. */
export async function openChatPage() {
  await forNewcomer;
  return loadChatPage();
}
