/** Calls that ring while the page starts or the line comes back: the news alone don't always tell of them, or of their end. */
import { ClientEvent, Direction, Filter, type MatrixClient, type MatrixEvent, RoomEvent } from "matrix-js-sdk";
import { withTimeout } from "#shared/lib/async/timeout";
import { inviteLifetime } from "./callInvitations";
import { serverNow } from "./serverTime";

const ASKING_MS = 5000;
const types = ["invite", "candidates", "answer", "reject", "hangup"].map((name) => `m.call.${name}`);
const CALLS = Filter.fromJson(null, "", { room: { timeline: { types } } });

/** Private in the library's types. */
interface Handler {
  onSync(): void;
  evaluateEventBuffer(events: MatrixEvent[]): Promise<void>;
  eventBufferPromiseChain?: Promise<void>;
}

/** Those before a place in the room's history, oldest first. */
async function callEventsBefore(client: MatrixClient, roomId: string, place: string, since: number) {
  const asking = client.createMessagesRequest(roomId, place, 100, Direction.Backward, CALLS);
  const { chunk } = await withTimeout(asking, ASKING_MS, "asking for calls");
  const latest = chunk.filter((event) => event.origin_server_ts > since);
  return latest.reverse().map(client.getEventMapper());
}

export function fetchMissedCalls(client: MatrixClient): void {
  const handler = client.callEventHandler as unknown as Handler | undefined;
  if (!handler) return;
  let heardUntil = 0;
  client.off(ClientEvent.Sync, handler.onSync);
  client.on(ClientEvent.Sync, (_state, _before, news) => {
    if (!news?.nextSyncToken || news.fromCache) return; // a call that was stored while it rang may be over by now
    heardUntil = serverNow();
    handler.onSync();
  });
  // Of each room come the last few events only. Where even the first of them is that new, a call may stand before it.
  client.on(RoomEvent.Timeline, (event, room) => {
    const timeline = room?.getLiveTimeline();
    if (!client.getSyncState() || timeline?.getEvents()[0] !== event || room!.getJoinedMemberCount() > 2) return;
    const place = timeline.getPaginationToken(Direction.Backward);
    const since = Math.max(heardUntil, serverNow() - inviteLifetime(undefined));
    if (!place || event.getTs() < since) return;
    handler.eventBufferPromiseChain = Promise.resolve(handler.eventBufferPromiseChain)
      .then(async () => handler.evaluateEventBuffer(await callEventsBefore(client, room!.roomId, place, since)))
      .catch((error: unknown) => console.warn("[matrix-client] calls not known:", error));
  });
}
