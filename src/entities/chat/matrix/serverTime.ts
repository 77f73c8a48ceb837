/** The home server's clock. Own messages are stamped with it, so that a wrong device clock does not disorder a chat. */
import type { MatrixEvent } from "matrix-js-sdk";

let offset = 0;

/** Milliseconds since 1970 by the home server's clock; the device's own until an event has told the difference. */
export const serverNow = () => Date.now() + offset;

/** Learns from an arriving event: the server says when it was sent and how long ago that was. */
export function learnServerTime(event: MatrixEvent): void {
  // `localTimestamp` is the device's time at arrival minus the age.
  if (typeof event.getUnsigned().age === "number") offset = event.getTs() - event.localTimestamp;
}
