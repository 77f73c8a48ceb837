/** Stores the recovery phrase during a registration. It survives a closed page, but not the end of the browsing session. */
import { sessionVault } from "#shared/lib/storage/vault";
import { recordName } from "./slot";

const NAME = "mnemonic";

export async function saveMnemonic(phrase?: string): Promise<void> {
  if (phrase?.trim()) await sessionVault.set(recordName(NAME), phrase);
}

export const loadMnemonic = (): string | null => sessionVault.get(recordName(NAME));

/** After the form, the phrase is stored by address, so that every tab can show it until the chain has the account. */
const ofAccount = (address: string) => `waiting:${address}`;

export const savePhraseOf = (address: string, phrase: string) => sessionVault.set(ofAccount(address), phrase);

export const phraseOf = (address: string): string | null => sessionVault.get(ofAccount(address));

export const removePhraseOf = (address: string) => sessionVault.remove(ofAccount(address));
