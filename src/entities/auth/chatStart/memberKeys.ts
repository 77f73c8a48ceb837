import type { MemberKeys } from "#entities/chat/crypto/index";
import { addressFromMatrixId } from "#entities/chat/messages/index";
import { loadPlatform } from "#entities/platform/appInitializer";

/**
 * The published encryption keys of room members. Throws when they could not be loaded: empty keys would replace valid ones,
 * and the room would refuse to send.
 */
export async function loadMemberKeys(
  ids: string[],
  { forceUpdate = false } = {},
  own?: MemberKeys,
): Promise<MemberKeys[]> {
  const platform = await loadPlatform();
  await platform.loadUsersInfo(ids.map(addressFromMatrixId), { update: forceUpdate });
  return ids.map((id) => {
    const source = platform.getRawUserProfile(addressFromMatrixId(id)) ?? undefined;
    // without an `id` from the chain, the own account is not registered yet, and nobody could decrypt its messages
    if (id === own?.id) return { id, keys: source?.id === undefined ? [] : own.keys, source };
    return { id, keys: source?.k?.split(",").filter(Boolean) ?? [], source };
  });
}
