import { ClientEvent, Filter, type MatrixClient } from "matrix-js-sdk";
import { watchForMissedCalls } from "./missedCalls";
import { SYNC_FILTER } from "./syncFilter";

export async function startSync(client: MatrixClient): Promise<void> {
  const restore = skipStartRequests(client);
  await client.startClient({
    pollTimeout: 60_000,
    initialSyncLimit: 4,
    disablePresence: true,
    lazyLoadMembers: false,
    resolveInvitesToProfiles: true,
    filter: Filter.fromJson(client.getUserId(), "", SYNC_FILTER),
  });
  restore();
  client.getVersions().catch((error) => console.warn("[matrix-client] server versions not known:", error));
  startCallHandling(client);
}

/**
 * Before the first sync, the library requests the server's versions, the push rules and the id of the filter, one after
 * the other. None of them is needed: the filter is part of the sync request, and unread messages are counted by the
 * server.
 */
function skipStartRequests(client: MatrixClient): () => void {
  client.getOrCreateFilter = async () => JSON.stringify(SYNC_FILTER);
  client.getVersions = async () => ({ versions: [], unstable_features: {} });
  client.getPushRules = async () => ({ global: {} });
  // Their results are not used, and a client that is stopped during these requests would repeat them with an expired token.
  const { serverCapabilitiesService, cachedRtcTransports } = client as unknown as Record<string, { start(): void }>;
  for (const unused of [serverCapabilitiesService, cachedRtcTransports]) unused.start = () => {};
  client.getPushActionsForEvent = () => null; // would check each event of all rooms against all push rules
  return () => ["getVersions", "getPushRules"].forEach((name) => Reflect.deleteProperty(client, name));
}

/** The library does this after the first sync. A call that arrives with that sync would not ring. */
function startCallHandling(client: MatrixClient): void {
  // Private in the library's types.
  const hooks = client as unknown as { startCallEventHandler(): void; startMatrixRTC(): void };
  try {
    client.off(ClientEvent.Sync, hooks.startMatrixRTC); // another kind of call, which would watch every room's state
    client.off(ClientEvent.Sync, hooks.startCallEventHandler);
    client.callEventHandler?.start();
    watchForMissedCalls(client);
    hooks.startCallEventHandler = () => {};
    console.info("[matrix-client] CallEventHandler started eagerly, SDK auto-start unregistered");
  } catch (error) {
    console.warn("[matrix-client] Failed to eagerly start CallEventHandler:", error);
  }
}
