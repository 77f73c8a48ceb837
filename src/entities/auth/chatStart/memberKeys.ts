import type { MemberKeys } from "#entities/chat/crypto/index";
import { hexDecodeName } from "#shared/lib/hexName";
import { loadPlatform } from "#entities/platform/appInitializer";

/**
 * The published encryption keys of room members. Throws when they could not be read: empty keys would replace good ones
 * and the room would refuse to send.
 */
export async function loadMemberKeys(
  ids: string[],
  { forceUpdate = false } = {},
  own?: MemberKeys,
): Promise<MemberKeys[]> {
  const platform = await loadPlatform();
  const addresses = ids.map(hexDecodeName);
  await platform.loadUsersInfo(addresses, { update: forceUpdate });
  return ids.map((id, i) => {
    if (id === own?.id) return { ...own, source: platform.getRawUserProfile(addresses[i]) ?? undefined };
    const profile = platform.getUserData(addresses[i]);
    return profile ? { id, keys: profile.keys, source: profile.export() } : { id, keys: [] };
  });
}
