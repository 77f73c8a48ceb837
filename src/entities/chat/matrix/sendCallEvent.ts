import { EventType, type MatrixClient } from "matrix-js-sdk";
import { sleep } from "#shared/lib/async/timeout";
import { retryDelayOf } from "./rateLimit";
import { sendRoomEvent } from "./sendEvent";

/** The library ends a call that has been without a network for this long. */
const RETRY_TIMEOUT_MS = 30_000;
const REQUEST_TIMEOUT_MS = 10_000;
const RETRY_DELAY_MS = 1000;

/** Events that the server has not accepted yet. */
const pending = new Set<Promise<string>>();
/** The pending events whose first attempt failed, with their types. */
const retried = new Map<Promise<string>, string>();

/**
 * The order of events matters when they are retried. A caller ignores a hang-up that arrives before the answer, and the
 * called person would be busy with a call that is over.
 */
const PREDECESSORS: Record<string, string> = {
  [EventType.CallHangup]: EventType.CallAnswer,
  [EventType.CallInvite]: EventType.CallHangup,
};

/** Resolves when the server has accepted or refused all call events. */
export const whenCallEventsSent = (): Promise<unknown> => Promise.allSettled(pending);

/** Retries until `RETRY_TIMEOUT_MS`, since a call that has lost its network reconnects through these events. */
export function sendCallEvent(
  client: MatrixClient,
  roomId: string,
  type: string,
  content: object,
  transactionId = client.makeTxnId(),
): Promise<string> {
  const isHangup = type === EventType.CallHangup;
  const fullContent = isHangup ? { ...content, ...callDetails(client, content) } : content;
  // A request with `keepAlive` outlives the page.
  const options = { keepAlive: isHangup || type === EventType.CallReject, localTimeoutMs: REQUEST_TIMEOUT_MS };
  const send = async (): Promise<string> => {
    const deadline = Date.now() + RETRY_TIMEOUT_MS;
    for (;;) {
      const predecessors = [...retried].filter(([, retriedType]) => retriedType === PREDECESSORS[type]);
      await Promise.allSettled(predecessors.map(([event]) => event));
      try {
        return await sendRoomEvent(client, roomId, type, fullContent, transactionId, options);
      } catch (error) {
        const hasResponse = !!(error as { httpStatus?: number }).httpStatus;
        const delay = hasResponse ? retryDelayOf(error, RETRY_DELAY_MS) : RETRY_DELAY_MS;
        if (delay === undefined || Date.now() + delay > deadline) throw error;
        retried.set(sending, type);
        await sleep(delay);
      }
    }
  };
  const sending = send();
  pending.add(sending);
  const forget = () => {
    pending.delete(sending);
    retried.delete(sending);
  };
  sending.then(forget, forget);
  return sending;
}

/** What the chat shows of a call that has ended: the caller, the kind of call and its duration. */
function callDetails(client: MatrixClient, content: { call_id?: string }): object {
  const call = client.callEventHandler?.calls.get(content.call_id ?? "");
  // Private in the library's types, and the only record of the start.
  const startedAt = (call as unknown as { callStartTime?: number } | undefined)?.callStartTime;
  const caller = call?.direction === "inbound" ? call.getOpponentMember()?.userId : client.getUserId();
  return { offer_type: call?.type ?? "voice", duration: startedAt ? Date.now() - startedAt : 0, caller };
}
