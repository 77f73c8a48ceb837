import { inviteLifetime, serverNow } from "#entities/chat/matrix/index";

interface Invite {
  originServerTs?: number;
  lifetime?: unknown;
  now?: number;
}

/** The caller may have given up long ago. */
export const isInviteEventExpired = ({ originServerTs = 0, lifetime, now = serverNow() }: Invite): boolean =>
  originServerTs <= 0 || now - originServerTs >= inviteLifetime(lifetime);
