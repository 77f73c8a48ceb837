import type { ChatDatabase } from "#entities/chat/db/index";
import { loadPlatform } from "#entities/platform/appInitializer";
import { hexDecodeName } from "#entities/platform/hexName";

const PREFIX = "keys:";

/**
 * Earlier versions kept the encryption keys of people in the chat's database. They stay in use: after an update nobody is met
 * for the first time once more.
 */
export async function carryKeysOver(db: ChatDatabase, ownId: string): Promise<void> {
  const rows = await db.syncState.where("key").startsWith(PREFIX).toArray();
  if (!rows.length) return;
  const platform = await loadPlatform();
  const others = rows.filter(({ key }) => key !== PREFIX + ownId);
  await Promise.all(
    others.map(({ key, value }) =>
      platform.people.acceptKeys(hexDecodeName(key.slice(PREFIX.length)), value as string[]),
    ),
  );
  await db.syncState.bulkDelete(rows.map(({ key }) => key));
}
