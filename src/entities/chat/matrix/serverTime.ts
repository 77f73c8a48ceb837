/**
 * The home server's clock. The user's messages get its time, so that a wrong device clock does not disorder a chat.
 * Timestamps from others are clamped to it: one in the future would mark everything until then as read, cleared or
 * known.
 */
import type { MatrixEvent } from "matrix-js-sdk";

/** With a larger offset no secure connection would be possible, so the event is wrong. */
const MAX_OFFSET_MS = 365 * 86_400_000;
/** On a slow connection a response arrives late, and the server's clock seems to be behind. */
const TOLERANCE_MS = 300_000;

/** As received. */
type ServerEvent = Record<string, unknown>;

/**
 * How far the server's clock is ahead of the device's, by the last three events. The median is used, as one may be
 * wrong.
 */
let lastOffsets: number[] = [];
let offset = 0;

/** Milliseconds since 1970 by the home server's clock, or by the device's clock until the first event has arrived. */
export const serverNow = () => Date.now() + offset;

function measureOffset({ origin_server_ts: time, unsigned }: ServerEvent): void {
  const { age } = (unsigned ?? {}) as { age?: number }; // milliseconds since then by the server's clock
  const measured = Number(time) + Number(age) - Date.now();
  if (!(Math.abs(measured) < MAX_OFFSET_MS)) return;
  lastOffsets = [...lastOffsets.slice(-2), measured];
  offset = lastOffsets.toSorted((a, b) => a - b)[lastOffsets.length >> 1];
}

/** Takes the offset from an event that the client has stored, until the server responds. */
export function restoreServerTime(event: MatrixEvent): void {
  // `localTimestamp` is the device's time at arrival minus the age.
  if (!lastOffsets.length && typeof event.getUnsigned().age === "number") offset = event.getTs() - event.localTimestamp;
}

/** By the clock that is ahead, since either may just have been corrected. */
const latestTime = () => Math.max(serverNow(), Date.now()) + TOLERANCE_MS;

export const clampToNow = (time: number) => (time > latestTime() ? serverNow() : time);

/** For all events that the server sends. */
export function clampTimestamps(events: ServerEvent[]): ServerEvent[] {
  events.slice(-3).forEach(measureOffset);
  const latest = latestTime();
  for (const event of events) if (Number(event.origin_server_ts) > latest) event.origin_server_ts = serverNow();
  return events;
}
