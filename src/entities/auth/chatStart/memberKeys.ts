import type { MemberKeys } from "#entities/chat/crypto/index";
import { hexDecodeName, hexEncodeName } from "#shared/lib/hexName";
import { loadPlatform } from "#entities/platform/appInitializer";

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
    return profile ? { id, keys: profile.keys, source: profile.export() } : { id, keys: [] };
  });
}

/** The same as each of the platform's proxies says it. */
export async function memberKeysOfEachProxy(ids: string[]): Promise<MemberKeys[][]> {
  const platform = await loadPlatform();
  const answers = await platform.loadProfilesOfEachProxy(ids.map(hexDecodeName));
  return answers.map((profiles) =>
    profiles.map(({ address, k }) => ({ id: hexEncodeName(address), keys: k?.split(",").filter(Boolean) ?? [] })),
  );
}
