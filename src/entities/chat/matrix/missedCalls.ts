/** Finds calls that began or ended while the page started or was offline, and that the sync left out. */
import { ClientEvent, Direction, Filter, type MatrixClient, type MatrixEvent, RoomEvent } from "matrix-js-sdk";
import { withTimeout } from "#shared/lib/async/timeout";
import { inviteLifetime } from "./callInvitations";
import { serverNow } from "./serverTime";

const REQUEST_TIMEOUT_MS = 5000;
const types = ["invite", "candidates", "answer", "reject", "hangup"].map((name) => `m.call.${name}`);
const CALL_EVENTS = Filter.fromJson(null, "", { room: { timeline: { types } } });

/** Private in the library's types. */
interface CallEventHandler {
  onSync(): void;
  evaluateEventBuffer(events: MatrixEvent[]): Promise<void>;
  eventBufferPromiseChain?: Promise<void>;
}

/** Call events before a pagination token and after the time `since`, oldest first. */
async function fetchCallEvents(client: MatrixClient, roomId: string, token: string, since: number) {
  const request = client.createMessagesRequest(roomId, token, 100, Direction.Backward, CALL_EVENTS);
  const { chunk } = await withTimeout(request, REQUEST_TIMEOUT_MS, "missed calls");
  const latest = chunk.filter((event) => event.origin_server_ts > since);
  return latest.reverse().map(client.getEventMapper());
}

/** Replaces the library's handling of call events after a sync, and adds the events that the sync left out. */
export function watchForMissedCalls(client: MatrixClient): void {
  const handler = client.callEventHandler as unknown as CallEventHandler | undefined;
  if (!handler) return;
  let syncedAt = 0;
  client.off(ClientEvent.Sync, handler.onSync);
  client.on(ClientEvent.Sync, (_state, _before, response) => {
    if (!response?.nextSyncToken || response.fromCache) return; // a call in the stored state may be over by now
    syncedAt = serverNow();
    handler.onSync();
  });
  // The sync brings only the last few events of each room. If the first of them is new, a call event may precede it.
  client.on(RoomEvent.Timeline, (event, room) => {
    const timeline = room?.getLiveTimeline();
    if (!client.getSyncState() || timeline?.getEvents()[0] !== event || room!.getJoinedMemberCount() > 2) return;
    const token = timeline.getPaginationToken(Direction.Backward);
    const since = Math.max(syncedAt, serverNow() - inviteLifetime(undefined));
    if (!token || event.getTs() < since) return;
    handler.eventBufferPromiseChain = Promise.resolve(handler.eventBufferPromiseChain)
      .then(async () => handler.evaluateEventBuffer(await fetchCallEvents(client, room!.roomId, token, since)))
      .catch((error: unknown) => console.warn("[matrix-client] missed calls not fetched:", error));
  });
}
