/** Whether anybody has an address: one letter typed wrongly would make a conversation with nobody. */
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

/** Throws when no node can be asked. Nobody could read what is written to an account without a profile. */
export const accountExists = async (address: string): Promise<boolean> =>
  isChainAddress(address) && (await (await loadPlatform()).loadUsersInfoRaw([address])).length > 0;
