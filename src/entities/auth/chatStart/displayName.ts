import type { MatrixClientService } from "#entities/chat/matrix/index";
import { storeIfSpace } from "#shared/lib/storage/storageQuota";
import type { OwnProfile } from "../state";

/** The last name that each service has sent, whether or not that succeeded. */
const sentNames = new WeakMap<MatrixClientService, string>();

/**
 * Sends the account's name to the home server when it has changed. This waits for the first sync: the server adds an event
 * of the account to every room, and the client library would take those for a sign that all earlier messages were read.
 */
export function pushDisplayName(address: string, profile: OwnProfile | null, service: MatrixClientService): void {
  const name = profile?.unconfirmed ? undefined : profile?.name; // a single proxy may have made it up
  const key = `dsname_${address}`;
  if (!name || localStorage.getItem(key) === name) return;
  if (service.getSyncState() !== "SYNCING" || sentNames.get(service) === name) return;
  sentNames.set(service, name);
  service.setDisplayName(name).then(
    () => service.isReady() && storeIfSpace(key, name), // not after a logout
    (error: unknown) => console.warn("[profile] setDisplayName failed:", error),
  );
}
