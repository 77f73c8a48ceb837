import { inviteLifetime, serverNow } from "#entities/chat/matrix/index";

interface Invite {
  originServerTs?: number;
  lifetime?: unknown;
  now?: number;
}

/** Whether the invitation to a call is older than its lifetime. Then the caller has stopped waiting. */
export const isInviteEventExpired = ({ originServerTs = 0, lifetime, now = serverNow() }: Invite): boolean =>
  originServerTs <= 0 || now - originServerTs >= inviteLifetime(lifetime);
