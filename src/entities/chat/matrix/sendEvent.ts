import { type IRequestOpts, Method, type MatrixClient } from "matrix-js-sdk";

/** The server limits the whole event to 65536 bytes, including the fields that it adds. */
export const MAX_CONTENT_BYTES = 64_000;

export class EventTooLargeError extends Error {
  override name = "EventTooLargeError";
}

/**
 * Sends an event and resolves to its id. The library's `sendEvent` is not used: it has one queue for all rooms, retries
 * by itself, rejects a transaction id that it has seen, and emits the event as a local echo only.
 *
 * The server recognizes a transaction id: a repeated call with the same one returns the id of the first event. That also
 * keeps a message from being sent twice when a reused connection ends without a response, since browsers silently repeat
 * the request then.
 */
export async function sendRoomEvent(
  client: MatrixClient,
  roomId: string,
  type: string,
  content: object,
  transactionId: string = client.makeTxnId(),
  options?: IRequestOpts,
): Promise<string> {
  const json = JSON.stringify(content, roundNumbers);
  const size = new TextEncoder().encode(json).length;
  if (size > MAX_CONTENT_BYTES) throw new EventTooLargeError(`The message is too long to be sent (${size} bytes)`);
  const sentId = findSentId(client, roomId, transactionId);
  if (sentId) return sentId;
  const path = `/rooms/${[roomId, "send", type, transactionId].map(encodeURIComponent).join("/")}`;
  const response = await client.http.authedRequest<{ event_id: string }>(
    Method.Put,
    path,
    undefined,
    JSON.parse(json),
    options,
  );
  return response.event_id;
}

/** A server may forget transaction ids when it restarts. By then the sync may have returned the event. */
function findSentId(client: MatrixClient, roomId: string, transactionId: string): string | undefined {
  const events = client.getRoom(roomId)?.getLiveTimeline().getEvents() ?? [];
  return events.findLast((event) => event.getUnsigned().transaction_id === transactionId)?.getId();
}

/** Servers reject events that contain fractions, such as a duration or a width. */
const roundNumbers = (_name: string, value: unknown) => (typeof value === "number" ? Math.round(value) : value);
