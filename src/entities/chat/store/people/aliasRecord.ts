/**
 * The user's own names for contacts (aliases) in the account data at the home server. They are stored twice: unencrypted for
 * earlier versions, and encrypted, so that the server can't bring back a name that was changed since.
 */
import { decryptRecord, encryptRecord } from "#entities/chat/crypto/index";
import { ALIASES_TYPE, ENCRYPTED_ALIASES_TYPE } from "#entities/chat/matrix/index";
import { addressFromMatrixId } from "#entities/chat/messages/index";
import { isEqual } from "#shared/lib/isEqual";
import { isAlphanumeric } from "../clientRoom";
import type { ChatState } from "../state";

/** An empty name says that the alias was removed. */
interface AliasEntry {
  name: string;
  updatedAt: number;
}

export type AliasEntries = Map<string, AliasEntry>;

/** The latest valid entry for each address. */
function readEntries(...records: unknown[]): AliasEntries {
  const entries: AliasEntries = new Map();
  for (const [key, value] of records.flatMap((aliases) => Object.entries(aliases ?? {}))) {
    const { name, updatedAt } = (value ?? {}) as Partial<AliasEntry>;
    const address = addressFromMatrixId(key);
    if (!isAlphanumeric(address) || typeof updatedAt !== "number") continue;
    if (updatedAt > (entries.get(address)?.updatedAt ?? -1))
      entries.set(address, { name: typeof name === "string" ? name.trim() : "", updatedAt });
  }
  return entries;
}

export const privateKeysOf = ({ hcrypto }: ChatState) => hcrypto.value?.privateKeys ?? [];

type Content = Record<string, unknown>;

/** The aliases in one of the two records. */
function aliasesIn(state: ChatState, { aliases, sealed }: Content): unknown {
  if (typeof sealed !== "string") return aliases;
  try {
    return decryptRecord(privateKeysOf(state), ENCRYPTED_ALIASES_TYPE, sealed);
  } catch (error) {
    console.warn("[chat-store] these names for contacts are not the account's own:", error);
    return undefined;
  }
}

export function readAliasRecord(state: ChatState): AliasEntries {
  const records = [ENCRYPTED_ALIASES_TYPE, ALIASES_TYPE].map((type) => state.service.getAccountData(type) ?? {});
  return readEntries(...records.map((record) => aliasesIn(state, record)));
}

/** Keeps later entries that other devices have written since the last sync. */
export async function writeAliasRecord(state: ChatState, entries: AliasEntries): Promise<void> {
  const { service } = state;
  const known = Object.fromEntries(entries);
  const write = async (type: string, recordOf: (aliases: object) => Content) => {
    if (isEqual(service.getAccountData(type), recordOf(known))) return;
    const merge = (record: Content) => recordOf(Object.fromEntries(readEntries(known, aliasesIn(state, record))));
    await service.changeAccountData(type, merge);
  };
  const encrypt = (aliases: object) => encryptRecord(privateKeysOf(state), ENCRYPTED_ALIASES_TYPE, aliases);
  await write(ALIASES_TYPE, (aliases) => ({ aliases }));
  await write(ENCRYPTED_ALIASES_TYPE, (aliases) => ({ sealed: encrypt(aliases) }));
}
