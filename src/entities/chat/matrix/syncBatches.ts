/**
 * The library works through an answer of the server, or all that was stored, in one go: with a thousand rooms nothing else moves for
 * seconds. Here it gets them a few at a time, those with the latest news first, and what the page has to do comes in between.
 */
import type { IJoinedRoom, ISyncResponse } from "matrix-js-sdk/lib/sync-accumulator";
import { SyncApi } from "matrix-js-sdk/lib/sync.js";
import { yieldToEventLoop } from "#shared/lib/async/eventLoop";

const ROOMS_AT_ONCE = 20;

/** Private in the library's types. */
interface Processing {
  processSyncResponse(about: object, data: ISyncResponse): Promise<void>;
}
const library = SyncApi.prototype as unknown as Processing;
const { processSyncResponse } = library;

const latestTime = ([, { timeline }]: [string, IJoinedRoom]) => timeline?.events.at(-1)?.origin_server_ts ?? 0;

library.processSyncResponse = async function (about, data) {
  const rooms = Object.entries(data.rooms?.join ?? {});
  if (rooms.length <= ROOMS_AT_ONCE) return await processSyncResponse.call(this, about, data);
  await processSyncResponse.call(this, about, { ...data, rooms: { ...data.rooms!, join: {} } });
  rooms.sort((a, b) => latestTime(b) - latestTime(a));
  while (rooms.length) {
    await yieldToEventLoop();
    const join = Object.fromEntries(rooms.splice(0, ROOMS_AT_ONCE));
    const portion = { next_batch: data.next_batch, rooms: { join } } as ISyncResponse;
    await processSyncResponse
      .call(this, about, portion)
      .catch((error: unknown) => console.error("[matrix-client] rooms not taken:", error));
  }
};
