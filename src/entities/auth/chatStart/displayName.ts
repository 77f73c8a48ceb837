import type { MatrixClientService } from "#entities/chat/matrix/index";
import { storeIfSpace } from "#shared/lib/storage/storageQuota";
import type { OwnProfile } from "../state";

/** What each start has told, or tried to. */
const told = new WeakMap<MatrixClientService, string>();

/**
 * Tells the home server the account's name when it differs from the one told last. Not before the first sync: each room
 * answers with an event of the account's own, and the library would take that for a sign that all before it was read.
 */
export function pushDisplayName(address: string, profile: OwnProfile | null, service: MatrixClientService): void {
  const name = profile?.unconfirmed ? undefined : profile?.name; // everybody in the rooms would see what one proxy makes up
  const key = `dsname_${address}`;
  if (!name || localStorage.getItem(key) === name) return;
  if (service.getSyncState() !== "SYNCING" || told.get(service) === name) return;
  told.set(service, name);
  service.setDisplayName(name).then(
    () => service.isReady() && storeIfSpace(key, name), // not after a logout
    (error: unknown) => console.warn("[profile] setDisplayName failed:", error),
  );
}
