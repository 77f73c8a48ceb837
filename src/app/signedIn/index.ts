/** Who is signed in, without the chat engine that comes along once somebody is. */
import { SessionManager } from "#entities/auth/sessions/index";

const sessions = new SessionManager();

export function signedInAccount(): string | null {
  const address = sessions.getActiveAddress();
  return address !== null && sessions.getSession(address) ? address : null;
}

export const isSignedIn = (): boolean => signedInAccount() !== null;

/** Somebody was signed in when this page was last open: what they need is fetched while their accounts are being read. */
export function fetchAhead(): void {
  if (sessions.getActiveAddress()) loadSignedIn().catch(() => {}); // the page itself tells of failures
}

export const loadSignedIn = () => import("./signedIn");
