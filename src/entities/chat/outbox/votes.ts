/** Own votes and the end of own polls are shown at once, and undone if the home server refuses them. */
import { applyVoteToPollInfo, removeOwnVote, type OperationOf } from "#entities/chat/db/index";
import { serverNow } from "#entities/chat/matrix/index";
import type { PollInfo } from "#entities/chat/types";
import type { OutboxData } from "./operationQueue";

type OwnVote = NonNullable<OperationOf<"vote_poll">["payload"]["previous"]>;

function voteOf(poll: PollInfo, address: string): OwnVote | undefined {
  const optionId = Object.keys(poll.votes).find((id) => poll.votes[id].includes(address));
  return optionId === undefined ? undefined : { optionId, votedAt: poll.voteTimes?.[address] };
}

function withVote(poll: PollInfo, address: string, vote?: OwnVote): PollInfo {
  const without = removeOwnVote(poll, address);
  return vote ? applyVoteToPollInfo(without, { ...vote, voter: address, isMine: true }) : without;
}

/** Replaces a vote that is not sent yet. */
export async function submitVote({ db, messages, queue }: OutboxData, id: string, optionId: string): Promise<void> {
  await db.changeMessages(async () => {
    const { eventId, roomId, pollInfo } = (await messages.getById(id)) ?? {};
    if (!eventId || !roomId || !pollInfo || pollInfo.ended) return;
    const current = voteOf(pollInfo, db.address);
    if (current?.optionId === optionId) return;
    const waiting = (await queue.waiting(roomId, "vote_poll")).find(({ payload }) => payload.pollEventId === eventId);
    if (waiting) await db.pendingOps.delete(waiting.id!);
    const previous = waiting ? waiting.payload.previous : current;
    const isReverted = previous?.optionId === optionId;
    // not this device's time, which may be wrong: the vote gets the server's time once it is sent
    const vote = isReverted ? previous : { optionId, votedAt: (current?.votedAt ?? 0) + 1 };
    await messages.updatePollInfo(eventId, withVote(pollInfo, db.address, vote));
    if (!isReverted)
      await queue.add(roomId, { type: "vote_poll", payload: { pollEventId: eventId, optionId, previous } });
  });
}

/** Gives the vote the server's time, so that older votes that the sync returns later don't replace it. */
export async function confirmVote({ db, messages }: OutboxData, op: OperationOf<"vote_poll">): Promise<void> {
  const { pollEventId, optionId } = op.payload;
  await db.changeMessages(async () => {
    const poll = (await messages.getByEventId(pollEventId))?.pollInfo;
    if (poll && voteOf(poll, db.address)?.optionId === optionId)
      await messages.updatePollInfo(pollEventId, withVote(poll, db.address, { optionId, votedAt: serverNow() }));
  });
}

export async function undoVote({ db, messages, queue }: OutboxData, op: OperationOf<"vote_poll">): Promise<void> {
  const { pollEventId, optionId, previous } = op.payload;
  await db.changeMessages(async () => {
    const poll = (await messages.getByEventId(pollEventId))?.pollInfo;
    if (poll && voteOf(poll, db.address)?.optionId === optionId)
      await messages.updatePollInfo(pollEventId, withVote(poll, db.address, previous));
    // a later vote that is refused too must not restore this one
    for (const { id, payload } of await queue.waiting(op.roomId, "vote_poll"))
      if (payload.pollEventId === pollEventId) await db.pendingOps.update(id!, { payload: { ...payload, previous } });
  });
}

/** Only the sender of a poll can end it. */
export async function submitPollEnd({ db, messages, queue }: OutboxData, id: string): Promise<void> {
  await db.changeMessages(async () => {
    const { eventId, roomId, pollInfo, senderId } = (await messages.getById(id)) ?? {};
    if (!eventId || !roomId || !pollInfo || pollInfo.ended || senderId !== db.address) return;
    await messages.updatePollInfo(eventId, { ...pollInfo, ended: true, endedBy: db.address });
    await queue.add(roomId, { type: "end_poll", payload: { pollEventId: eventId } });
  });
}

export async function undoPollEnd({ db, messages }: OutboxData, { payload }: OperationOf<"end_poll">): Promise<void> {
  await db.changeMessages(async () => {
    const poll = (await messages.getByEventId(payload.pollEventId))?.pollInfo;
    if (poll) await messages.updatePollInfo(payload.pollEventId, { ...poll, ended: undefined, endedBy: undefined });
  });
}
