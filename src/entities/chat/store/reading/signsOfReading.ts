/** What shows that somebody has read. */
import type { Room } from "matrix-js-sdk";
import { rawEventOf } from "../clientRoom";
import { changesAnotherMessage } from "../events/changedMessages";

export interface Receipt {
  eventId: string;
  userId: string;
  /** When it was read, which may be after newer messages; stands in for the time of an event that nobody knows. */
  readAt: number;
}

/**
 * The client takes everything that somebody sends for a sign that they have read. Who writes has; who changes their name,
 * joins with another device, or takes or refuses a call, has not, and who reacts to a message may not have come to the next
 * ones.
 */
export function tellsReading(room: Room, { eventId, userId, readAt }: Receipt): boolean {
  const event = room.findEventById(eventId);
  const isNoMessage =
    !!event && (event.isState() || event.getType().startsWith("m.call.") || changesAnotherMessage(rawEventOf(event)));
  return !isNoMessage || event.getSender() !== userId || event.getTs() !== readAt;
}

/** The newest that the client knows of. */
export function newestReceiptOf(room: Room, userId: string): Receipt | undefined {
  const receiptOf = (isTold: boolean): Receipt | undefined => {
    const receipt = room.getReadReceiptForUserId(userId, isTold);
    return receipt ? { userId, eventId: receipt.eventId, readAt: receipt.data.ts } : undefined;
  };
  const newest = receiptOf(false);
  return !newest || tellsReading(room, newest) ? newest : receiptOf(true);
}
