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

const keysIn = (list?: string): string[] => list?.split(",").filter(Boolean) ?? [];

function readMemberKeys(platform: AppInitializer, ids: string[], own?: MemberKeys): MemberKeys[] {
  return ids.map((id) => {
    const address = addressFromMatrixId(id);
    const source = platform.getRawUserProfile(address) ?? undefined;
    const told = platform.people.keyClaims(address);
    const claims = told.map(({ id: number, k }) => ({ keys: keysIn(k), source: { id: number } }));
    if (id !== own?.id) return { id, keys: keysIn(source?.k), ...(claims.length && { claims }), source };
    // who has no number at all is not registered: nobody could read what the account writes
    const isRegistered = source?.id !== undefined || claims.length > 0;
    const named = claims.map((claim) => ({ ...claim, keys: own.keys }));
    return { id, keys: isRegistered ? own.keys : [], claims: named, source };
  });
}
