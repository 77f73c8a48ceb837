/** Invitations to calls, before the library follows them. */
import type { MatrixClient, MatrixEvent } from "matrix-js-sdk";

export const MAX_INVITE_LIFETIME_MS = 300_000;
const DEFAULT_INVITE_LIFETIME_MS = 60_000;

/** How long a call may ring, whatever the caller wishes. */
export const inviteLifetime = (wish: unknown): number =>
  typeof wish === "number" && wish > 0 ? Math.min(wish, MAX_INVITE_LIFETIME_MS) : DEFAULT_INVITE_LIFETIME_MS;

/**
 * Else one could ring again at each start of the page. And a second invitation to a call would take the place of the first,
 * which would run on out of reach of its buttons. The library passes over what has no time left.
 */
export function limitInvitation(client: MatrixClient, event: MatrixEvent): void {
  if (event.getType() !== "m.call.invite") return;
  const content = event.getContent();
  const isKnown = client.callEventHandler?.calls.has(content.call_id);
  content.lifetime = isKnown ? 0 : inviteLifetime(content.lifetime);
}
