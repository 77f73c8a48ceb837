import type { MemberKeys } from "#entities/chat/crypto/index";
import { addressFromMatrixId } from "#entities/chat/messages/index";
import { loadPlatform, type AppInitializer } from "#entities/platform/appInitializer";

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
  const addresses = ids.map(addressFromMatrixId);
  await platform.loadUsersInfo(addresses, { update: forceUpdate });
  const isOpen = (address: string) => !platform.getRawUserProfile(address)?.k;
  await platform.people.compare(addresses.filter(isOpen)); // a name shows before others are asked, keys have to wait
  return readMemberKeys(platform, ids, own);
}

/** What has become of them once a slow server has been heard too; nothing when none was slow. */
export async function correctMemberKeys(ids: string[], own?: MemberKeys): Promise<MemberKeys[]> {
  const platform = await loadPlatform();
  return (await platform.people.hearLateWord(ids.map(addressFromMatrixId))) ? readMemberKeys(platform, ids, own) : [];
}

function readMemberKeys(platform: AppInitializer, ids: string[], own?: MemberKeys): MemberKeys[] {
  const addresses = ids.map(addressFromMatrixId);
  return ids.map((id, i) => {
    const claims = platform.people
      .keyClaims(addresses[i])
      .map(({ id: number, k = "" }) => ({ keys: k.split(",").filter(Boolean), source: { id: number } }));
    const profile = platform.getRawUserProfile(addresses[i]);
    // who has no number at all is not registered: nobody could read what the account writes
    if (id === own?.id) {
      const named = claims.map(({ source }) => ({ source, keys: own.keys }));
      const isRegistered = profile?.id !== undefined || claims.length > 0;
      return { id, keys: isRegistered ? own.keys : [], claims: named, source: profile ?? undefined };
    }
    const keys = profile?.k?.split(",").filter(Boolean) ?? [];
    return { id, keys, ...(claims.length && { claims }), source: profile ?? undefined };
  });
}
