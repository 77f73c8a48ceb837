/**
 * What runs a client of the Matrix library. The library is large, and the stored rooms can be shown without it: so this is
 * imported on demand, and other modules take no more than types and small constants from there.
 */
import { ClientEvent, createClient, type ICreateClientOpts, type MatrixClient } from "matrix-js-sdk";
import "./syncBatches";
import { keepIceServers } from "./iceServers";
import { libraryLog } from "./libraryLog";
import { forgetFailedCaptures } from "./runningCalls";
import { replaceSendEvent } from "./sendEvent";
import { validateResponses } from "./validateResponses";
import type { SyncRequests } from "./syncRequests";
import { SyncStore } from "./syncStore";

/** The long poll of the sync has a longer one. */
const REQUEST_TIMEOUT_MS = 60_000;

export { forwardClientEvents } from "./clientEvents";
export { handOverCalls } from "./runningCalls";
export { startSync } from "./startSync";

/** Profiles come from the chain: the client never asks the server for them. */
export function createMtrxClient(options: ICreateClientOpts): MatrixClient {
  // the library also takes a camera for enough, and lets calls ring that nobody can answer
  const disableVoip = !globalThis.RTCPeerConnection;
  const client = createClient({ logger: libraryLog, disableVoip, ...options });
  client.getProfileInfo = async () => ({ avatar_url: "", displayname: "" });
  client.off(ClientEvent.Sync, client["fixupRoomNotifications"]); // it takes all before an own last message for read
  keepIceServers(client);
  forgetFailedCaptures(client);
  return client;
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
