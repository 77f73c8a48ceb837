import type { PollInfo, Reactions } from "#entities/chat/types";

const MAX_KEY_LENGTH = 64;
/** Different emoji on one message. All reactions are written again with each new one. */
const MAX_EMOJI = 100;

/** Whether a text from outside can be used as the key of an object: it is short, and not the name of a built-in property. */
export const isSafeKey = (text: unknown): text is string =>
  typeof text === "string" && text.length > 0 && text.length <= MAX_KEY_LENGTH && !(text in Object.prototype);

/** Includes flags, keycaps, skin tones and joined emoji, also those that are newer than the browser. */
const EMOJI =
  /^(?:\p{RI}{2}|[#*\d]\uFE0F?\u20E3|(?:(?:^|\u200D)\p{ExtPict}[\p{EMod}\uFE0E\uFE0F\u{E0020}-\u{E007F}]*)+)$/u;

/** Whether a text can be a reaction. */
export const isEmoji = (text: string): boolean => text.length <= MAX_KEY_LENGTH && EMOJI.test(text);

export interface IncomingVote {
  roomId?: string;
  pollEventId: string;
  voter: string;
  optionId: string;
  isMine: boolean;
  /** The server time if it is known. Votes arrive in any order. */
  votedAt?: number;
}

/** Adds a vote. It replaces an older one of the same voter. Votes for unknown options are ignored. */
export function applyVoteToPollInfo(
  poll: PollInfo,
  { voter, optionId, isMine, votedAt }: Omit<IncomingVote, "pollEventId">,
): PollInfo {
  const isOption = isSafeKey(optionId) && poll.options.some(({ id }) => id === optionId);
  if (!isOption || !isSafeKey(voter) || (votedAt ?? Infinity) < (poll.voteTimes?.[voter] ?? 0)) return poll;
  const votes = votesWithout(poll, voter);
  votes[optionId] = [...(votes[optionId] ?? []), voter];
  const voteTimes = votedAt ? { voteTimes: { ...poll.voteTimes, [voter]: votedAt } } : {};
  return { ...poll, votes, ...voteTimes, ...(isMine && { myVote: optionId }) };
}

const votesWithout = (poll: PollInfo, voter: string): PollInfo["votes"] =>
  Object.fromEntries(
    Object.entries(poll.votes)
      .map(([id, voters]): [string, string[]] => [id, voters.filter((address) => address !== voter)])
      .filter(([, voters]) => voters.length),
  );

export function removeOwnVote(poll: PollInfo, address: string): PollInfo {
  const { [address]: _, ...voteTimes } = poll.voteTimes ?? {};
  return { ...poll, votes: votesWithout(poll, address), voteTimes, myVote: undefined };
}

export interface IncomingReaction {
  roomId?: string;
  /** The id of the reaction itself. */
  eventId: string;
  targetEventId: string;
  emoji: string;
  senderAddress: string;
  isMine: boolean;
}

/** Adds a reaction. Each user counts once for an emoji. */
export function addReaction(
  reactions: Reactions,
  { emoji, senderAddress, isMine, eventId }: IncomingReaction,
): Reactions {
  const isFull = !isMine && Object.keys(reactions).length >= MAX_EMOJI;
  if (isFull && !Object.hasOwn(reactions, emoji)) return reactions;
  const known = reactions[emoji] ?? { count: 0, users: [] };
  const users = known.users.includes(senderAddress) ? known.users : [...known.users, senderAddress];
  const isFromServer = eventId.startsWith("$");
  const ids = isFromServer ? { eventIds: { ...known.eventIds, [eventId]: senderAddress } } : {};
  const myEventId = isMine && (isFromServer || !known.myEventId?.startsWith("$")) ? { myEventId: eventId } : {};
  return { ...reactions, [emoji]: { ...known, users, count: users.length, ...ids, ...myEventId } };
}

/** Removes the reaction of one user. */
export function removeReactionOf(reactions: Reactions, emoji: string, address: string, isMine: boolean): Reactions {
  if (!Object.hasOwn(reactions, emoji)) return reactions;
  const { users, eventIds = {}, myEventId, ...summary } = reactions[emoji];
  const left = users.filter((user) => user !== address);
  const changed = {
    ...summary,
    users: left,
    count: left.length,
    eventIds: Object.fromEntries(Object.entries(eventIds).filter(([, user]) => user !== address)),
    ...(!isMine && myEventId && { myEventId }),
  };
  return Object.fromEntries(
    Object.entries(reactions).flatMap(([key, value]) => {
      if (key !== emoji) return [[key, value]];
      return left.length ? [[key, changed]] : [];
    }),
  );
}

/**
 * Removes a reaction by its event id. Undefined if there is none. A user can have removed it and added the same emoji again,
 * and the new event may arrive first: then that one is kept.
 */
export function removeReactionEvent(reactions: Reactions | undefined, eventId: string): Reactions | undefined {
  for (const [emoji, summary] of Object.entries(reactions ?? {})) {
    if (!Object.hasOwn(summary.eventIds ?? {}, eventId)) continue;
    const { [eventId]: address, ...eventIds } = summary.eventIds!;
    const isMine = summary.myEventId === eventId;
    const keptId = Object.keys(eventIds).find((id) => eventIds[id] === address);
    if (!keptId) return removeReactionOf(reactions!, emoji, address, isMine);
    return { ...reactions, [emoji]: { ...summary, eventIds, ...(isMine && { myEventId: keptId }) } };
  }
  return undefined;
}
