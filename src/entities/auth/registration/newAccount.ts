import { hexEncodeName } from "#entities/platform/hexName";
import { accountFromSecret, type AccountKeys } from "../keys";
import { actAs } from "../ownProfile";
import { loadPlatform } from "#entities/platform/appInitializer";
import { LegacyInstanceBridge, signedInAddress } from "#entities/platform/instance";
import { chainLibrary } from "#entities/platform/legacy";
import { loadMnemonic, saveMnemonic } from "./phrase";

/** The address that owns the name, or nothing. */
export const checkUsername = async (name: string): Promise<string | null> =>
  (await loadPlatform()).checkUsernameExists(name);

let newAddress: string | undefined;

/**
 * Makes the new account's recovery phrase, or takes the one that the newcomer may have written down already. From here on
 * the platform acts in the name of the new account, since proxies want signed requests.
 */
export async function generateRegistrationKeys(): Promise<AccountKeys> {
  const saved = loadMnemonic();
  const phrase = saved && chainLibrary().bip39.validateMnemonic(saved) ? saved : newPhrase();
  const account = accountFromSecret(phrase);
  if (phrase !== saved) await saveMnemonic(phrase);
  actAs(account);
  newAddress = account.address;
  return account;
}

/** Home servers take no user name of digits alone, which one address in 2,000 has: nobody could ever chat with that account. */
function newPhrase(): string {
  const phrase = chainLibrary().bip39.generateMnemonic();
  return /^\d+$/.test(hexEncodeName(accountFromSecret(phrase).address)) ? newPhrase() : phrase;
}

/**
 * For a newcomer who leaves without an account. The phrase stays for when he comes back. Another tab may have signed somebody
 * in meanwhile, in whose name the platform goes on.
 */
export function stopRegistering(): void {
  if (signedInAddress() === newAddress) LegacyInstanceBridge.clearGlobalUser();
}
