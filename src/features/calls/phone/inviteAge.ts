import { serverNow } from "#entities/chat/matrix/index";

export const DEFAULT_INVITE_LIFETIME_MS = 60_000;
export const MAX_INVITE_LIFETIME_MS = 300_000;

interface Invite {
  originServerTs?: number;
  lifetime?: unknown;
  now?: number;
}

/** The caller may have given up long ago. */
export function isInviteEventExpired({ originServerTs = 0, lifetime, now = serverNow() }: Invite): boolean {
  const given = typeof lifetime === "number" && lifetime > 0 ? lifetime : DEFAULT_INVITE_LIFETIME_MS;
  return originServerTs <= 0 || now - originServerTs >= Math.min(given, MAX_INVITE_LIFETIME_MS);
}
