/** The recovery phrase of a registration under way. It survives a closed page, not the end of the browsing session. */
import { sessionVault } from "#shared/lib/vault";

const NAME = "registration:mnemonic";

export async function saveMnemonic(phrase?: string): Promise<void> {
  if (phrase?.trim()) await sessionVault.set(NAME, phrase);
}

export const loadMnemonic = (): string | null => sessionVault.get(NAME);

export const clearMnemonic = (): Promise<void> => sessionVault.remove(NAME);
