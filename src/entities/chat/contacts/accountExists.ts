/** Checks that an address belongs to an account: a mistyped one would create a conversation with nobody. */
import { sha256 } from "@noble/hashes/sha2.js";
import { createBase58check } from "@scure/base";
import { loadPlatform } from "#entities/platform/index";
import { CHAIN_ADDRESS_PATTERN } from "#entities/platform/chainAddress";

const base58check = createBase58check(sha256);

function isChainAddress(text: string): boolean {
  try {
    return CHAIN_ADDRESS_PATTERN.test(text) && base58check.decode(text).length === 21;
  } catch {
    return false;
  }
}

/** False for an account without a profile, since it has no encryption keys. Throws when no node can be reached. */
export const accountExists = async (address: string): Promise<boolean> =>
  isChainAddress(address) && (await (await loadPlatform()).loadUsersInfoRaw([address])).length > 0;
