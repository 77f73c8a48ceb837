/** Limits how long an invitation to a call rings, before the library handles it. */
import type { MatrixClient, MatrixEvent } from "matrix-js-sdk";

export const MAX_INVITE_LIFETIME_MS = 300_000;
const DEFAULT_INVITE_LIFETIME_MS = 60_000;

/** How long a call may ring in milliseconds. `requested` comes from the caller. */
export const inviteLifetime = (requested: unknown): number =>
  typeof requested === "number" && requested > 0
    ? Math.min(requested, MAX_INVITE_LIFETIME_MS)
    : DEFAULT_INVITE_LIFETIME_MS;

/**
 * Without a limit, a call could ring again at each start of the page. A second invitation to the same call gets the lifetime
 * 0, so that the library ignores it: it would replace the first call, which nobody could hang up then.
 */
export function limitInvitation(client: MatrixClient, event: MatrixEvent): void {
  if (event.getType() !== "m.call.invite") return;
  const content = event.getContent();
  const isKnown = client.callEventHandler?.calls.has(content.call_id);
  content.lifetime = isKnown ? 0 : inviteLifetime(content.lifetime);
}
