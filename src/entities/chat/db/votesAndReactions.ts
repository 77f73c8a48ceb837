import type { PollInfo, Reactions } from "#entities/chat/types";

const MAX_KEY_LENGTH = 64;

/** Whether a text from outside may name a field: short, and nothing that every object already has. */
export const isSafeKey = (text: unknown): text is string =>
  typeof text === "string" && text.length > 0 && text.length <= MAX_KEY_LENGTH && !(text in Object.prototype);

/** One choice for each voter: a new vote replaces the old one. A vote for no option of the poll changes nothing. */
export function applyVoteToPollInfo(poll: PollInfo, voter: string, optionId: string, isMine: boolean): PollInfo {
  if (!isSafeKey(optionId) || !poll.options.some(({ id }) => id === optionId)) return poll;
  const votes = Object.fromEntries(
    Object.entries(poll.votes).map(([id, voters]) => [id, voters.filter((address) => address !== voter)]),
  );
  votes[optionId] = [...(votes[optionId] ?? []), voter];
  return { ...poll, votes, ...(isMine && { myVote: optionId }) };
}

export interface IncomingReaction {
  /** Of the reaction itself. */
  eventId: string;
  targetEventId: string;
  emoji: string;
  senderAddress: string;
  isMine: boolean;
}

/** The reactions with one more; each person counts once for an emoji. */
export function addReaction(
  reactions: Reactions,
  { emoji, senderAddress, isMine, eventId }: IncomingReaction,
): Reactions {
  if (!isSafeKey(emoji)) return reactions;
  const known = reactions[emoji] ?? { count: 0, users: [] };
  const users = known.users.includes(senderAddress) ? known.users : [...known.users, senderAddress];
  const myEventId = isMine && eventId.startsWith("$") ? { myEventId: eventId } : {};
  return { ...reactions, [emoji]: { ...known, users, count: users.length, ...myEventId } };
}
