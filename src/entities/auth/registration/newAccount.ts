import { hexEncodeName } from "#entities/platform/hexName";
import { accountFromSecret, type AccountKeys } from "../keys";
import { actAs } from "../ownProfile";
import { loadPlatform } from "#entities/platform/appInitializer";
import { LegacyInstanceBridge, signedInAddress } from "#entities/platform/legacyApp";
import { chainLibrary } from "#entities/platform/legacy";
import { loadMnemonic, saveMnemonic } from "./phrase";

/** The address that owns the name, or null. */
export const checkUsername = async (name: string): Promise<string | null> =>
  (await loadPlatform()).checkUsernameExists(name);

let newAddress: string | undefined;

/**
 * Generates the new account's recovery phrase, or reuses the stored one, which the user may have written down already. From
 * here on, the platform signs requests with the new account's key, since proxies require a signature.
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

/** Home servers reject user names of digits only. One address in 2,000 would give such a name, so its phrase is not used. */
function newPhrase(): string {
  const phrase = chainLibrary().bip39.generateMnemonic();
  return /^\d+$/.test(hexEncodeName(accountFromSecret(phrase).address)) ? newPhrase() : phrase;
}

/**
 * Stops signing with the new account's key when the user leaves the form. The phrase stays stored. If another tab has signed an
 * account in meanwhile, the platform acts as that one, and this does nothing.
 */
export function stopRegistering(): void {
  if (signedInAddress() === newAddress) LegacyInstanceBridge.clearGlobalUser();
}
