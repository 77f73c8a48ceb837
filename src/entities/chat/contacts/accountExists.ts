/** Whether anybody has an address: one letter typed wrongly would make a conversation with nobody. */
import { sha256 } from "@noble/hashes/sha2.js";
import { createBase58check } from "@scure/base";
import type { MatrixClientService } from "#entities/chat/matrix/index";
import { getAppInitializer } from "#entities/platform/index";
import { CHAIN_ADDRESS_PATTERN } from "#shared/lib/chainAddress";
import { matrixId } from "#shared/lib/chatIdentifiers";
import { hexEncodeName } from "#shared/lib/hexName";

const base58check = createBase58check(sha256);

export function isChainAddress(text: string): boolean {
  try {
    return CHAIN_ADDRESS_PATTERN.test(text) && base58check.decode(text).length === 21;
  } catch {
    return false;
  }
}

const hasProfile = async (address: string): Promise<boolean> =>
  (await getAppInitializer().loadUsersInfoRaw([address])).length > 0;

async function usesChat(service: MatrixClientService, address: string): Promise<boolean> {
  try {
    const userId = matrixId(hexEncodeName(address).toLowerCase());
    return !!(await service.client!.getProfileInfo(userId)).displayname; // some servers know every name, but nothing of it
  } catch (error) {
    if ((error as { httpStatus?: number }).httpStatus === 404) return false;
    throw error;
  }
}

/** Throws when neither the chain nor the home server can be asked. */
export async function accountExists(service: MatrixClientService, address: string): Promise<boolean> {
  if (!isChainAddress(address)) return false;
  return (await hasProfile(address).catch(() => false)) || (await usesChat(service, address));
}
