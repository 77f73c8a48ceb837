/**
 * Sends room events straight to the server. The library's own way would keep one queue for all rooms, retry by itself,
 * refuse a transaction id that it has seen, and show an event twice: as its local echo and never as the server's.
 */
import { EventType, type IRequestOpts, Method, type MatrixClient } from "matrix-js-sdk";
import { sleep } from "#shared/lib/async/timeout";
import { retryDelayOf } from "./rateLimit";

/** The server's limit is 65536 bytes for the whole event; the rest is for what it adds. */
export const MAX_CONTENT_BYTES = 64_000;

/** After as long without a network the library ends a call. */
const CALL_PATIENCE_MS = 30_000;
const CALL_REQUEST_MS = 10_000;
const CALL_PAUSE_MS = 1000;

export class EventTooLargeError extends Error {
  override name = "EventTooLargeError";
}

/**
 * Resolves to the event id. A repeated call with the same transaction id gives the first one's event and sends nothing. The
 * browser itself repeats a request when a connection that was used before ends without an answer: nobody here hears of that,
 * and only the server's memory of the transaction id keeps the event from being sent twice.
 */
export async function sendRoomEvent(
  client: MatrixClient,
  roomId: string,
  type: string,
  content: object,
  transactionId: string = client.makeTxnId(),
  options?: IRequestOpts,
): Promise<string> {
  const json = JSON.stringify(content, wholeNumbers);
  const size = new TextEncoder().encode(json).length;
  if (size > MAX_CONTENT_BYTES) throw new EventTooLargeError(`The message is too long to be sent (${size} bytes)`);
  const sent = findSent(client, roomId, transactionId);
  if (sent) return sent;
  const path = `/rooms/${[roomId, "send", type, transactionId].map(encodeURIComponent).join("/")}`;
  const answer = await client.http.authedRequest<{ event_id: string }>(
    Method.Put,
    path,
    undefined,
    JSON.parse(json),
    options,
  );
  return answer.event_id;
}

/** A server may forget transaction ids when it restarts, while the sync has brought the event back. */
function findSent(client: MatrixClient, roomId: string, transactionId: string): string | undefined {
  const events = client.getRoom(roomId)?.getLiveTimeline().getEvents() ?? [];
  return events.findLast((event) => event.getUnsigned().transaction_id === transactionId)?.getId();
}

/** A server refuses the whole event for one fraction in it, be it a duration or a width. */
const wholeNumbers = (_name: string, value: unknown) => (typeof value === "number" ? Math.round(value) : value);

/** Makes the library's own senders, calls above all, take the same way. */
export function replaceSendEvent(client: MatrixClient): void {
  const sendEvent = async (roomId: string, ...rest: unknown[]) => {
    // A thread id, or null, may stand before the type.
    if (rest[0] === null || `${rest[0]}`.startsWith("$")) rest.shift();
    const [type, content, transactionId] = rest as [string, object, string | undefined];
    const send = type.startsWith("m.call.") ? sendCallEvent : sendRoomEvent;
    return { event_id: await send(client, roomId, type, content, transactionId) };
  };
  client.sendEvent = sendEvent as MatrixClient["sendEvent"];
}

const callEvents = new Set<Promise<string>>();

/** Those that the server has not taken at the first try, with their types. */
const heldUp = new Map<Promise<string>, string>();
/** Who calls ignores an end before the answer. Who is called would be busy with a call that is over. */
const COMES_AFTER: Record<string, string> = {
  [EventType.CallHangup]: EventType.CallAnswer,
  [EventType.CallInvite]: EventType.CallHangup,
};

/** Resolves when the server has all that calls have to tell, or has refused it. */
export const whenCallEventsSent = (): Promise<unknown> => Promise.allSettled(callEvents);

/** A call that has lost its network comes back by such events: they are repeated for as long as it may wait. */
function sendCallEvent(
  client: MatrixClient,
  roomId: string,
  type: string,
  content: object,
  transactionId = client.makeTxnId(),
): Promise<string> {
  const isEnd = type === EventType.CallHangup;
  const full = isEnd ? { ...content, ...callDetails(client, content) } : content;
  // The end is told even while the page closes.
  const options = { keepAlive: isEnd || type === EventType.CallReject, localTimeoutMs: CALL_REQUEST_MS };
  const send = async (): Promise<string> => {
    for (const giveUpAt = Date.now() + CALL_PATIENCE_MS; ;) {
      const former = [...heldUp].filter(([, formerType]) => formerType === COMES_AFTER[type]);
      await Promise.allSettled(former.map(([event]) => event));
      try {
        return await sendRoomEvent(client, roomId, type, full, transactionId, options);
      } catch (error) {
        const isAnswer = !!(error as { httpStatus?: number }).httpStatus;
        const pause = isAnswer ? retryDelayOf(error, CALL_PAUSE_MS) : CALL_PAUSE_MS;
        if (pause === undefined || Date.now() + pause > giveUpAt) throw error;
        heldUp.set(sending, type);
        await sleep(pause);
      }
    }
  };
  const sending = send();
  callEvents.add(sending);
  const forget = () => {
    callEvents.delete(sending);
    heldUp.delete(sending);
  };
  sending.then(forget, forget);
  return sending;
}

/** What the receivers of a hang-up show: who has called, the kind of call and how long it lasted. */
function callDetails(client: MatrixClient, content: { call_id?: string }): object {
  const call = client.callEventHandler?.calls.get(content.call_id ?? "");
  // Private in the library's types, and the only place where the start is kept.
  const startedAt = (call as unknown as { callStartTime?: number } | undefined)?.callStartTime;
  const caller = call?.direction === "inbound" ? call.getOpponentMember()?.userId : client.getUserId();
  return { offer_type: call?.type ?? "voice", duration: startedAt ? Date.now() - startedAt : 0, caller };
}
