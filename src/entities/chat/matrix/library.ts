/**
 * Creates clients of the Matrix library. The library is large, and the stored rooms can be shown without it. So this
 * module is imported on demand, and modules that load earlier import as little of the library as possible.
 */
import { ClientEvent, createClient, type ICreateClientOpts, type MatrixClient } from "matrix-js-sdk";
import "./syncBatches";
import { refreshIceServers } from "./iceServers";
import { libraryLog } from "./libraryLog";
import { allowRetryOfCaptures } from "./runningCalls";
import { sendCallEvent } from "./sendCallEvent";
import { sendRoomEvent } from "./sendEvent";
import { validateResponses } from "./validateResponses";
import type { SyncRequests } from "./syncRequests";
import { SyncStore } from "./syncStore";

/** For all requests but the sync, which has a longer timeout. */
const REQUEST_TIMEOUT_MS = 60_000;

export { forwardClientEvents } from "./clientEvents";
export { handOverCalls } from "./runningCalls";
export { startSync } from "./startSync";

/** The client never requests profiles, since they come from the chain. */
export function createMtrxClient(options: ICreateClientOpts): MatrixClient {
  // the library only checks for a camera API, and calls would ring that the browser can't answer
  const disableVoip = !globalThis.RTCPeerConnection;
  const client = createClient({ logger: libraryLog, disableVoip, ...options });
  client.getProfileInfo = async () => ({ avatar_url: "", displayname: "" });
  client.off(ClientEvent.Sync, client["fixupRoomNotifications"]); // it marks all as read before the user's last message
  refreshIceServers(client);
  allowRetryOfCaptures(client);
  return client;
}

/** The library sends the events of calls by itself, with `sendEvent`. */
function replaceSendEvent(client: MatrixClient): void {
  const sendEvent = async (roomId: string, ...rest: unknown[]) => {
    // A thread id, or null, may stand before the type.
    if (rest[0] === null || `${rest[0]}`.startsWith("$")) rest.shift();
    const [type, content, transactionId] = rest as [string, object, string | undefined];
    const send = type.startsWith("m.call.") ? sendCallEvent : sendRoomEvent;
    return { event_id: await send(client, roomId, type, content, transactionId) };
  };
  client.sendEvent = sendEvent as MatrixClient["sendEvent"];
}

/** A client that has its stored rooms, and does not sync yet. */
export async function openClient(
  username: string,
  syncRequests: SyncRequests,
  options: ICreateClientOpts,
): Promise<MatrixClient> {
  const store = new SyncStore(`v7:${username}`);
  const client = createMtrxClient({
    timelineSupport: true,
    store,
    localTimeoutMs: REQUEST_TIMEOUT_MS,
    ...options,
  });
  validateResponses(client, syncRequests);
  replaceSendEvent(client);
  await store.startup().catch((error) => console.error("[matrix-client] no stored state:", error));
  return client;
}
