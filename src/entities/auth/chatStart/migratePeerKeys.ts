import type { ChatDatabase } from "#entities/chat/db/index";
import { loadPlatform } from "#entities/platform/appInitializer";
import { hexDecodeName } from "#entities/platform/hexName";

const PREFIX = "keys:";

/**
 * Earlier versions kept other users' encryption keys in the chat database. The platform takes them over as known keys: else
 * it would accept any keys after the update, as for a user it has never met.
 */
export async function migratePeerKeys(db: ChatDatabase, ownId: string): Promise<void> {
  const rows = await db.syncState.where("key").startsWith(PREFIX).toArray();
  if (!rows.length) return;
  const platform = await loadPlatform();
  const peers = rows.filter(({ key }) => key !== PREFIX + ownId);
  await Promise.all(
    peers.map(({ key, value }) =>
      platform.people.acceptKeys(hexDecodeName(key.slice(PREFIX.length)), value as string[]),
    ),
  );
  await db.syncState.bulkDelete(rows.map(({ key }) => key));
}
