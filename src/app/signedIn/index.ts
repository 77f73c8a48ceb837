/** Whether somebody is signed in, without the chat engine that comes along once somebody is. */
import { SessionManager } from "#entities/auth/sessions/index";

const sessions = new SessionManager();

export function isSignedIn(): boolean {
  const address = sessions.getActiveAddress();
  return address !== null && sessions.getSession(address) !== null;
}

export const loadSignedIn = () => import("./SignedIn.vue");
