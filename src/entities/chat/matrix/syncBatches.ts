/**
 * The library processes a sync response, or all stored rooms, in one task: with a thousand rooms the page would freeze
 * for seconds. Here it gets the rooms in batches, those with the latest events first, and yields to the event loop in
 * between.
 */
import type { IJoinedRoom, ISyncResponse } from "matrix-js-sdk/lib/sync-accumulator";
import { SyncApi } from "matrix-js-sdk/lib/sync.js";
import { yieldToEventLoop } from "#shared/lib/async/eventLoop";

const BATCH_SIZE = 20;

/** Private in the library's types. */
interface SyncProcessor {
  processSyncResponse(syncData: object, response: ISyncResponse): Promise<void>;
}
const library = SyncApi.prototype as unknown as SyncProcessor;
const { processSyncResponse } = library;

const latestTime = ([, { timeline }]: [string, IJoinedRoom]) => timeline?.events.at(-1)?.origin_server_ts ?? 0;

library.processSyncResponse = async function (syncData, response) {
  const rooms = Object.entries(response.rooms?.join ?? {});
  if (rooms.length <= BATCH_SIZE) return await processSyncResponse.call(this, syncData, response);
  await processSyncResponse.call(this, syncData, { ...response, rooms: { ...response.rooms!, join: {} } });
  rooms.sort((a, b) => latestTime(b) - latestTime(a));
  while (rooms.length) {
    await yieldToEventLoop();
    const join = Object.fromEntries(rooms.splice(0, BATCH_SIZE));
    const batch = { next_batch: response.next_batch, rooms: { join } } as ISyncResponse;
    await processSyncResponse
      .call(this, syncData, batch)
      .catch((error: unknown) => console.error("[matrix-client] rooms not processed:", error));
  }
};
