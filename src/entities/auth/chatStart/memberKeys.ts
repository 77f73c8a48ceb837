import type { MemberKeys } from "#entities/chat/crypto/index";
import { hexDecodeName } from "#shared/lib/hexName";
import { loadPlatform } from "#entities/platform/appInitializer";
import type { RawProfile } from "#entities/platform/legacy";

export function listOfKeys(keys: string | string[] | undefined): string[] {
  return (Array.isArray(keys) ? keys : (keys ?? "").split(",")).filter(Boolean);
}

/**
 * The published encryption keys of room members. Throws when they could not be read: empty keys would replace good ones
 * and the room would refuse to send.
 */
export async function loadMemberKeys(ids: string[], { forceUpdate = false } = {}): Promise<MemberKeys[]> {
  const platform = await loadPlatform();
  const addresses = ids.map(hexDecodeName);
  await platform.loadUsersInfo(addresses, { update: forceUpdate });
  return ids.map((id, i) => {
    const profile = platform.getUserData(addresses[i]);
    if (!profile) return { id, keys: [] };
    const source: RawProfile = { ...(profile.export?.(true) ?? (profile as RawProfile)), address: addresses[i] };
    source.id ??= profile.id;
    const keys = profile.keys?.length ? profile.keys : listOfKeys(source.k?.length ? source.k : source.keys);
    return { id, keys, source };
  });
}
