/** The recovery phrase of a registration under way. It survives a closed page, not the end of the browsing session. */
import { sessionVault } from "#shared/lib/storage/vault";
import { recordName } from "./place";

const NAME = "mnemonic";
/** Under its address, for an account that waits for the chain: any tab may ask whether the words are saved. */
const ofAccount = (address: string) => `waiting:${address}`;

export async function saveMnemonic(phrase?: string): Promise<void> {
  if (phrase?.trim()) await sessionVault.set(recordName(NAME), phrase);
}

export const loadMnemonic = (): string | null => sessionVault.get(recordName(NAME));

export const keepPhraseOf = (address: string, phrase: string) => sessionVault.set(ofAccount(address), phrase);

export const phraseOf = (address: string): string | null => sessionVault.get(ofAccount(address));

export const forgetPhraseOf = (address: string) => sessionVault.remove(ofAccount(address));
