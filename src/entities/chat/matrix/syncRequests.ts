import type { MatrixClient } from "matrix-js-sdk";
import type { IStateEvent, ISyncResponse } from "matrix-js-sdk/lib/sync-accumulator";
import type { QueryDict } from "matrix-js-sdk/lib/utils";
import { sleep, withTimeout } from "#shared/lib/async/timeout";

/**
 * Lost data causes one full sync in this time: a server that rejects every sync token would get one after the other.
 */
const RECOVERY_INTERVAL_MS = 600_000;
/** A "leave" is checked twice, this far apart: the workers of one server learn of it at different moments. */
const LEAVE_RECHECK_MS = 2000;
const JOINED_ROOMS_TIMEOUT_MS = 10_000;
/** New messages wait for this request. */
const INVITATIONS_TIMEOUT_MS = 20_000;

/**
 * A sync token has one counter for each kind of data, as in "s124_19_20_138_96". Servers store those of events,
 * receipts and account data. One that went down shows that the server was restored from a backup. All three are
 * compared, since new events may already have taken their counter past its old value.
 */
const STORED_COUNTERS = [0, 3, 4];

function wasServerRestored(oldToken: string, newToken: string): boolean {
  const [before, now] = [oldToken, newToken].map((token) =>
    token.split("_").map((counter) => Number(/\d+/.exec(counter)?.[0])),
  );
  return STORED_COUNTERS.some((index) => now[index] < before[index]);
}

const none = { types: [] };
/** A sync filter that lets only invitations through. */
const INVITATIONS_ONLY = JSON.stringify({
  room: { timeline: none, state: none, ephemeral: none, account_data: none },
  account_data: none,
  presence: none,
});

interface Waiting {
  resolve(): void;
  reject(error: unknown): void;
}

type SyncRequest = () => Promise<ISyncResponse>;

/**
 * Sends the client's sync requests. When the server has lost data, a full sync follows: one without a sync token, which
 * returns all rooms. Responses that contradict the server's own list of joined rooms are corrected.
 */
export class SyncRequests {
  private needsFullSync = false;
  private lastRecoveryAt = -Infinity;
  /** Data may be missing, but the last full sync for that reason is too recent. */
  private isRecoveryPostponed = false;
  /** Callers of `fetchInvitations` before the response, and while the client processes it. */
  private waiting: Waiting[] = [];
  private processing: Waiting[] = [];

  requestFullSync(): void {
    this.needsFullSync = true;
  }

  /**
   * Resolves once the client knows all open invitations: those that the server held back, as from ignored people, come
   * with no later sync. Rejects when the server can't list them now.
   */
  fetchInvitations(): Promise<void> {
    return new Promise((resolve, reject) => this.waiting.push({ resolve, reject }));
  }

  /** `since` is the client's sync token. */
  async send(
    client: MatrixClient,
    { since, ...query }: QueryDict,
    request: (query: QueryDict) => Promise<ISyncResponse>,
  ): Promise<ISyncResponse> {
    for (const { resolve } of this.processing.splice(0)) resolve(); // the client processes a response before it asks again
    if (this.isRecoveryPostponed && this.startRecovery()) this.needsFullSync = true;
    const token = since && !this.needsFullSync ? String(since) : undefined;
    if (token && this.waiting.length) {
      const invitations = await this.syncInvitations(token, () => request({ ...query, filter: INVITATIONS_ONLY }));
      if (invitations) return invitations;
    }
    const response = token ? await this.syncSince(token, () => request({ since, ...query })) : undefined;
    await whenRoomsLoaded(client);
    if (!response || this.needsFullSync) return await this.syncFully(client, () => request(query));
    dropOutdatedMembership(response, client.getUserId()!);
    await dropFalseLeaves(response, client);
    return response;
  }

  /** Undefined when the request fails: then the usual sync goes on. */
  private async syncInvitations(token: string, request: SyncRequest): Promise<ISyncResponse | undefined> {
    const waiting = this.waiting.splice(0);
    try {
      const { rooms } = await withTimeout(request(), INVITATIONS_TIMEOUT_MS, "invitations");
      this.processing = waiting;
      return { next_batch: token, rooms: { invite: rooms?.invite ?? {} } } as ISyncResponse;
    } catch (error) {
      for (const { reject } of waiting) reject(error);
      return undefined;
    }
  }

  /** Undefined when a full sync is needed: the server rejects the token, or was restored and would leave events out. */
  private async syncSince(token: string, request: SyncRequest): Promise<ISyncResponse | undefined> {
    try {
      const response = await request();
      return wasServerRestored(token, response.next_batch) && this.startRecovery() ? undefined : response;
    } catch (error) {
      const isTokenRejected = (error as { httpStatus?: number } | null)?.httpStatus === 400;
      if (isTokenRejected && this.startRecovery()) return undefined;
      throw error;
    }
  }

  private async syncFully(client: MatrixClient, request: SyncRequest): Promise<ISyncResponse> {
    this.needsFullSync = true; // stays so if the request fails
    const { length: waiting } = this.waiting;
    const response = await request();
    this.needsFullSync = false;
    this.processing = this.waiting.splice(0, waiting);
    await addLeavesOfLostRooms(response, client);
    applyTimelineToState(response);
    return response;
  }

  /**
   * For a start from stored data: whether the server has lost the newest event that the client has, and a full sync may
   * follow now. On a busy server, all counters may have passed the client's sync token since the backup was restored.
   */
  async hasLostNewestEvent(client: MatrixClient): Promise<boolean> {
    const [newest] = client
      .getRooms()
      .filter((room) => room.getMyMembership() === "join")
      .flatMap((room) => room.getLiveTimeline().getEvents().at(-1) ?? [])
      .sort((a, b) => b.getTs() - a.getTs());
    const fetching = newest && client.fetchRoomEvent(newest.getRoomId()!, newest.getId()!);
    const isLost = await fetching?.then(
      () => false,
      (error: { httpStatus?: number }) => error.httpStatus === 404,
    );
    return !!isLost && this.startRecovery();
  }

  /** False when the last recovery is too recent: then a later sync makes up for it. */
  private startRecovery(): boolean {
    const isDue = Date.now() - this.lastRecoveryAt > RECOVERY_INTERVAL_MS;
    if (isDue) this.lastRecoveryAt = Date.now();
    this.isRecoveryPostponed = !isDue;
    return isDue;
  }
}

/**
 * After a start, the first response may arrive while the client still loads the stored rooms, which it is compared
 * with.
 */
const whenRoomsLoaded = (client: MatrixClient) =>
  (client as unknown as { syncApi?: { savedSyncPromise?: Promise<void> } }).syncApi?.savedSyncPromise;

/**
 * The `state` in a response is older than the events of its timeline. A client that has these events already skips
 * them, and would keep the older state: somebody who left and came back would be missing from the room.
 */
function applyTimelineToState(response: ISyncResponse): void {
  for (const { state, timeline } of Object.values(response.rooms?.join ?? {})) {
    if (!state) continue;
    const latest = new Map(state.events.map((event) => [`${event.type} ${event.state_key}`, event]));
    for (const event of timeline?.events ?? [])
      if ("state_key" in event && event.state_key !== undefined)
        latest.set(`${event.type} ${event.state_key}`, event as IStateEvent);
    state.events = [...latest.values()];
  }
}

/**
 * A server that was restored from a backup doesn't mention rooms that were joined after the backup, not even as left.
 */
async function addLeavesOfLostRooms(response: ISyncResponse, client: MatrixClient): Promise<void> {
  const listed = { ...response.rooms?.join, ...response.rooms?.invite };
  const missing = client.getRooms().filter((room) => room.getMyMembership() === "join" && !listed[room.roomId]);
  if (!missing.length) return;
  const joined = await fetchJoinedRooms(client);
  const ownId = client.getUserId()!;
  for (const { roomId } of missing) {
    if (joined?.includes(roomId) !== false) continue;
    const leave = { type: "m.room.member", state_key: ownId, sender: ownId, content: { membership: "leave" } };
    const event = { ...leave, event_id: `$end-of-${roomId}`, origin_server_ts: Date.now() };
    const room = { state: { events: [] }, timeline: { events: [event] } };
    response.rooms = {
      ...response.rooms,
      leave: { ...response.rooms?.leave, [roomId]: room },
    } as typeof response.rooms;
  }
}

/** Undefined when the server doesn't answer. */
const fetchJoinedRooms = (client: MatrixClient): Promise<string[] | undefined> =>
  withTimeout(client.getJoinedRooms(), JOINED_ROOMS_TIMEOUT_MS, "joined rooms").then(
    ({ joined_rooms: joined }) => joined,
    () => undefined,
  );

/**
 * When somebody writes at the moment in which the account joins, the server may list the room as joined and still send
 * the membership from before. The client would show the invitation again.
 */
function dropOutdatedMembership(response: ISyncResponse, ownId: string): void {
  for (const { state } of Object.values(response.rooms?.join ?? {}))
    if (state)
      state.events = state.events.filter(
        ({ type, state_key: id, content }) =>
          type !== "m.room.member" || id !== ownId || (content as { membership?: string }).membership === "join",
      );
}

/** The client deletes a room as soon as it counts as left. So the server's list of joined rooms has to confirm that. */
async function dropFalseLeaves({ rooms }: ISyncResponse, client: MatrixClient): Promise<void> {
  const isIn = (roomId: string) => client.getRoom(roomId)?.getMyMembership() === "join";
  let doubtful = Object.keys(rooms?.leave ?? {}).filter(isIn);
  for (const pause of [0, LEAVE_RECHECK_MS]) {
    if (!doubtful.length) return;
    await sleep(pause);
    const joined = await fetchJoinedRooms(client);
    doubtful = doubtful.filter((roomId) => joined?.includes(roomId));
  }
  for (const roomId of doubtful) delete rooms!.leave[roomId];
}
