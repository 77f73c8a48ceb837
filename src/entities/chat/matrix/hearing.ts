import type { MatrixClient } from "matrix-js-sdk";
import type { IStateEvent, ISyncResponse } from "matrix-js-sdk/lib/sync-accumulator";
import type { QueryDict } from "matrix-js-sdk/lib/utils";
import { sleep, withTimeout } from "#shared/lib/timeout";

/** A server that never knows the place must not be asked for everything without end. */
const ANEW_EVERY_MS = 600_000;
/** One part of a server may know later than another who has left. */
const SURE_AFTER_MS = 2000;
const ANSWER_MS = 10_000;
/** The news wait meanwhile. */
const INVITATIONS_MS = 20_000;

/**
 * A place tells how far each kind of news has come, as in "s124_19_20_138_96": of these, servers keep the events, the
 * receipts and the account data. Whoever comes back late may find the events counted on beyond their place again, and the
 * others not yet.
 */
const KEPT = [0, 3, 4];

function wasSetBack(from: string, to: string): boolean {
  const [before, now] = [from, to].map((place) => place.split("_").map((count) => Number(/\d+/.exec(count)?.[0])));
  return KEPT.some((kind) => now[kind] < before[kind]);
}

/** Brings the invitations and nothing else, in a short answer. */
const none = { types: [] };
const INVITATIONS = JSON.stringify({
  room: { timeline: none, state: none, ephemeral: none, account_data: none },
  account_data: none,
  presence: none,
});

interface Waiting {
  resolve(): void;
  reject(error: unknown): void;
}

/** Asks for news. The server may have forgotten what it has told, or contradict itself. */
export class Hearing {
  private isToHearAll = false;
  private anewAt = -Infinity;
  /** It was too early to begin anew, so that something may be missing until then. */
  private isOwed = false;
  /** Who waits for the invitations, and for whom the client is just taking them in. */
  private awaiting: Waiting[] = [];
  private answered: Waiting[] = [];

  /** The next answer tells of everything. */
  hearAll(): void {
    this.isToHearAll = true;
  }

  /**
   * Resolves once the client knows all invitations: of those that the server has left out, it does not tell later. Rejects when
   * the server can't tell them now.
   */
  hearInvitations(): Promise<void> {
    return new Promise((resolve, reject) => this.awaiting.push({ resolve, reject }));
  }

  /** `since` is the place up to which this device has heard; without it, the answer tells of everything. */
  async hear(
    client: MatrixClient,
    { since, ...question }: QueryDict,
    ask: (question: QueryDict) => Promise<ISyncResponse>,
  ): Promise<ISyncResponse> {
    for (const { resolve } of this.answered.splice(0)) resolve(); // who asks again has taken the last answer in
    if (this.isOwed && this.mayBeginAnew()) this.isToHearAll = true;
    const isKnown = since && !this.isToHearAll;
    if (isKnown && this.awaiting.length) {
      const waiting = this.awaiting.splice(0);
      try {
        const { rooms } = await withTimeout(ask({ ...question, filter: INVITATIONS }), INVITATIONS_MS, "invitations");
        this.answered = waiting;
        return { next_batch: String(since), rooms: { invite: rooms?.invite ?? {} } } as ISyncResponse;
      } catch (error) {
        for (const { reject } of waiting) reject(error); // and on with the news
      }
    }
    const answer = isKnown ? await this.hearSince(String(since), () => ask({ since, ...question })) : undefined;
    await storedRooms(client);
    if (!answer || this.isToHearAll) {
      this.isToHearAll = true; // also when this one fails
      const { length: waiting } = this.awaiting;
      const all = await ask(question);
      this.isToHearAll = false;
      this.answered = this.awaiting.splice(0, waiting);
      await withLostRooms(all, client);
      return withLatestState(all);
    }
    withoutFormerMembership(answer, client.getUserId()!);
    await withoutFalseEnds(answer, client);
    return answer;
  }

  /** Nothing when the server no longer knows the place, or its data were set back: what was said since, it would never tell. */
  private async hearSince(since: string, ask: () => Promise<ISyncResponse>): Promise<ISyncResponse | undefined> {
    try {
      const answer = await ask();
      return wasSetBack(since, answer.next_batch) && this.mayBeginAnew() ? undefined : answer;
    } catch (error) {
      const isUnknown = (error as { httpStatus?: number } | null)?.httpStatus === 400;
      if (isUnknown && this.mayBeginAnew()) return undefined;
      throw error;
    }
  }

  /**
   * At a start: whether the server has forgotten the newest event that the device knows. On a busy server all counts may have
   * passed the device's place since it was set back.
   */
  async hasForgotten(client: MatrixClient): Promise<boolean> {
    const [newest] = client
      .getRooms()
      .filter((room) => room.getMyMembership() === "join")
      .flatMap((room) => room.getLiveTimeline().getEvents().at(-1) ?? [])
      .sort((a, b) => b.getTs() - a.getTs());
    const asking = newest && client.fetchRoomEvent(newest.getRoomId()!, newest.getId()!);
    const isLost = await asking?.then(
      () => false,
      (error: { httpStatus?: number }) => error.httpStatus === 404,
    );
    return !!isLost && this.mayBeginAnew();
  }

  private mayBeginAnew(): boolean {
    const isDue = Date.now() - this.anewAt > ANEW_EVERY_MS;
    if (isDue) this.anewAt = Date.now();
    this.isOwed = !isDue;
    return isDue;
  }
}

/** At a start the client still goes through its rooms when the first news come, and these are compared with them. */
const storedRooms = (client: MatrixClient) =>
  (client as unknown as { syncApi?: { savedSyncPromise?: Promise<void> } }).syncApi?.savedSyncPromise;

/**
 * The state is told as it was before the events that come with it. A client that has those already passes them over, and would
 * take the older state for the latest: somebody who left and came back would be out of the room.
 */
function withLatestState(answer: ISyncResponse): ISyncResponse {
  for (const { state, timeline } of Object.values(answer.rooms?.join ?? {})) {
    if (!state) continue;
    const latest = new Map(state.events.map((event) => [`${event.type} ${event.state_key}`, event]));
    for (const event of timeline?.events ?? [])
      if ("state_key" in event && event.state_key !== undefined)
        latest.set(`${event.type} ${event.state_key}`, event as IStateEvent);
    state.events = [...latest.values()];
  }
  return answer;
}

/** Of rooms that were made or joined after the time to which it was set back, a server tells nothing, not even their end. */
async function withLostRooms(answer: ISyncResponse, client: MatrixClient): Promise<void> {
  const told = { ...answer.rooms?.join, ...answer.rooms?.invite };
  const untold = client.getRooms().filter((room) => room.getMyMembership() === "join" && !told[room.roomId]);
  if (!untold.length) return;
  const joined = await joinedRooms(client);
  const ownId = client.getUserId()!;
  for (const { roomId } of untold) {
    if (joined?.includes(roomId) !== false) continue;
    const end = { type: "m.room.member", state_key: ownId, sender: ownId, content: { membership: "leave" } };
    const event = { ...end, event_id: `$end-of-${roomId}`, origin_server_ts: Date.now() };
    const room = { state: { events: [] }, timeline: { events: [event] } };
    answer.rooms = { ...answer.rooms, leave: { ...answer.rooms?.leave, [roomId]: room } } as typeof answer.rooms;
  }
}

/** Nothing when the server can't be asked. */
const joinedRooms = (client: MatrixClient): Promise<string[] | undefined> =>
  withTimeout(client.getJoinedRooms(), ANSWER_MS, "joined rooms").then(
    ({ joined_rooms: joined }) => joined,
    () => undefined,
  );

/**
 * When somebody writes in the moment in which the account joins, the server may tell its membership as it was before: the
 * room would turn into an invitation again. It stands among the joined ones all the same, so what contradicts that is left
 * out.
 */
function withoutFormerMembership(answer: ISyncResponse, ownId: string): void {
  for (const { state } of Object.values(answer.rooms?.join ?? {}))
    if (state)
      state.events = state.events.filter(
        ({ type, state_key: id, content }) =>
          type !== "m.room.member" || id !== ownId || (content as { membership?: string }).membership === "join",
      );
}

/** The client forgets a room for good once it hears that it is out of it: so that is believed only where the server abides by it. */
async function withoutFalseEnds({ rooms }: ISyncResponse, client: MatrixClient): Promise<void> {
  const isIn = (roomId: string) => client.getRoom(roomId)?.getMyMembership() === "join";
  let doubtful = Object.keys(rooms?.leave ?? {}).filter(isIn);
  for (const pause of [0, SURE_AFTER_MS]) {
    if (!doubtful.length) return;
    await sleep(pause);
    const joined = await joinedRooms(client);
    doubtful = doubtful.filter((roomId) => joined?.includes(roomId));
  }
  for (const roomId of doubtful) delete rooms!.leave[roomId];
}
