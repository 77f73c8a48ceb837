import { accountFromSecret, type AccountKeys } from "../keys";
import { actAs } from "../ownProfile";
import { loadPlatform } from "#entities/platform/appInitializer";
import { LegacyInstanceBridge } from "#entities/platform/instance";
import { chainLibrary } from "#entities/platform/legacy";
import { loadMnemonic, saveMnemonic } from "./phrase";

/** The address that owns the name, or nothing. */
export const checkUsername = async (name: string): Promise<string | null> =>
  (await loadPlatform()).checkUsernameExists(name);

/**
 * Makes the new account's recovery phrase, or takes the one that the newcomer may have written down already. From here on
 * the platform acts in the name of the new account, since proxies want signed requests.
 */
export async function generateRegistrationKeys(): Promise<AccountKeys> {
  const { bip39 } = chainLibrary();
  const saved = loadMnemonic();
  const phrase = saved && bip39.validateMnemonic(saved) ? saved : bip39.generateMnemonic();
  const account = accountFromSecret(phrase);
  if (phrase !== saved) await saveMnemonic(phrase);
  actAs(account);
  return account;
}

/** For a newcomer who leaves without an account. The phrase stays for when he comes back. */
export const stopRegistering = (): void => LegacyInstanceBridge.clearGlobalUser();
