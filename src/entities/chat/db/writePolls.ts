/** Stores votes and the ends of polls. */
import type { PollInfo } from "#entities/chat/types";
import type { EventContext } from "./eventContext";
import { operationsOf } from "./pendingOperations";
import type { PendingRelation } from "./pendingRelations";
import { applyVoteToPollInfo, type IncomingVote } from "./votesAndReactions";

/** Ignores an own vote if the user has changed it and the new one is still being sent. */
export async function writeVote(context: EventContext, vote: IncomingVote): Promise<void> {
  const { db } = context;
  const { roomId, pollEventId, optionId, isMine } = vote;
  await db.changeMessages(async () => {
    const unsent = roomId && isMine ? await operationsOf(db, roomId, "vote_poll") : [];
    const isChanged = unsent.some(
      ({ payload }) => payload.pollEventId === pollEventId && payload.optionId !== optionId,
    );
    if (!isChanged) await changePoll(context, roomId, pollEventId, { vote }, (poll) => applyVoteToPollInfo(poll, vote));
  });
}

/** Only the sender of a poll can end it. */
export async function writePollEnd(
  context: EventContext,
  pollEventId: string,
  endedBy: string,
  roomId?: string,
): Promise<void> {
  await changePoll(context, roomId, pollEventId, { pollEnd: { pollEventId, endedBy } }, (poll, senderId) =>
    senderId === endedBy ? { ...poll, ended: true, endedBy } : poll,
  );
}

async function changePoll(
  context: EventContext,
  roomId = "",
  pollEventId: string,
  event: PendingRelation,
  change: (poll: PollInfo, senderId: string) => PollInfo,
): Promise<void> {
  const { db, messages, pending } = context;
  await db.changeMessages(async () => {
    const message = await messages.getByEventId(pollEventId);
    if (!message) return pending.add(roomId, pollEventId, [event]);
    if (roomId && message.roomId !== roomId) return;
    const updated = message.pollInfo && change(message.pollInfo, message.senderId);
    if (updated && updated !== message.pollInfo) await messages.updatePollInfo(pollEventId, updated);
  });
}
