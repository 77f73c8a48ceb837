/**
 * The home server's clock. Own messages are stamped with it, so that a wrong device clock does not disorder a chat. Nothing from
 * outside may name a time beyond it: all that comes until then would be taken for read, cleared or known.
 */
import type { MatrixEvent } from "matrix-js-sdk";

/** With a clock that wrong, no secure connection comes about: it is the event that is wrong. */
const FARTHEST_MS = 365 * 86_400_000;
/** On a poor line an answer is that late, and the server's clock seems to be behind. */
const TOLERANCE_MS = 300_000;

/** As it came. */
type ServerEvent = Record<string, unknown>;

/** How far that clock is ahead of the device's, by the last three events: one of them may be wrong. */
let told: number[] = [];
let offset = 0;

/** Milliseconds since 1970 by the home server's clock; the device's own until an event has told the difference. */
export const serverNow = () => Date.now() + offset;

function learn({ origin_server_ts: time, unsigned }: ServerEvent): void {
  const { age } = (unsigned ?? {}) as { age?: number }; // how long ago that was, by the server's clock
  const ahead = Number(time) + Number(age) - Date.now();
  if (!(Math.abs(ahead) < FARTHEST_MS)) return;
  told = [...told.slice(-2), ahead];
  offset = told.toSorted((a, b) => a - b)[told.length >> 1];
}

/** From what the client has kept, as long as the server has not answered. */
export function restoreServerTime(event: MatrixEvent): void {
  // `localTimestamp` is the device's time at arrival minus the age.
  if (!told.length && typeof event.getUnsigned().age === "number") offset = event.getTs() - event.localTimestamp;
}

/** Of two clocks the one that is ahead counts: either may just have been set. */
const latestTime = () => Math.max(serverNow(), Date.now()) + TOLERANCE_MS;

/** Whatever somebody names: no later than now. */
export const clampToNow = (time: number) => (time > latestTime() ? serverNow() : time);

/** For all events that the server sends, as they enter. */
export function clampTimestamps(events: ServerEvent[]): ServerEvent[] {
  events.slice(-3).forEach(learn);
  const latest = latestTime();
  for (const event of events) if (Number(event.origin_server_ts) > latest) event.origin_server_ts = serverNow();
  return events;
}
