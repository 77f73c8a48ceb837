/** Starts a client's sync, and with it all that the server sends by itself. */
import { ClientEvent, Filter, type MatrixClient } from "matrix-js-sdk";
import { fetchMissedCalls } from "./missedCalls";
import { SYNC_FILTER } from "./syncFilter";

export async function startSync(client: MatrixClient): Promise<void> {
  const restore = skipQuestions(client);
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
 * Before it asks for news, the library asks for the server's versions, for the push rules and for the id of the filter, one
 * after the other. The news need none of that: the filter goes along with the request, and we count by the server's counts.
 */
function skipQuestions(client: MatrixClient): () => void {
  client.getOrCreateFilter = async () => JSON.stringify(SYNC_FILTER);
  client.getVersions = async () => ({ versions: [], unstable_features: {} });
  client.getPushRules = async () => ({ global: {} });
  // Nobody reads these, and a client that is stopped while it asks would go on asking with a token that has ended.
  const { serverCapabilitiesService, cachedRtcTransports } = client as unknown as Record<string, { start(): void }>;
  for (const unread of [serverCapabilitiesService, cachedRtcTransports]) unread.start = () => {};
  client.getPushActionsForEvent = () => null; // for each event of all rooms it would go through all push rules
  return () => ["getVersions", "getPushRules"].forEach((name) => Reflect.deleteProperty(client, name));
}

/** At once, not after the first sync as the library does, so that a call arriving with it rings. */
function startCallHandling(client: MatrixClient): void {
  // Private in the library's types.
  const hooks = client as unknown as { startCallEventHandler(): void; startMatrixRTC(): void };
  try {
    client.off(ClientEvent.Sync, hooks.startMatrixRTC); // another kind of call, which would follow every room's state
    client.off(ClientEvent.Sync, hooks.startCallEventHandler);
    client.callEventHandler?.start();
    fetchMissedCalls(client);
    hooks.startCallEventHandler = () => {};
    console.info("[matrix-client] CallEventHandler started eagerly, SDK auto-start unregistered");
  } catch (error) {
    console.warn("[matrix-client] Failed to eagerly start CallEventHandler:", error);
  }
}
