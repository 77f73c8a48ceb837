/**
 * The user's own names for contacts, as the account's data at the home server has them: sealed, so that the server can
 * neither read them nor give people other names.
 */
import { openRecord, sealRecord } from "#entities/chat/crypto/index";
import { CLEAR_ALIASES_TYPE, SEALED_ALIASES_TYPE } from "#entities/chat/matrix/index";
import { addressFromMatrixId } from "#entities/chat/messages/index";
import { isPlainName } from "../clientRoom";
import type { ChatState } from "../state";

/** An empty name says that the alias was removed. */
interface AliasEntry {
  name: string;
  updatedAt: number;
}

export type AliasEntries = Map<string, AliasEntry>;

const CLEAR_TAKEN = "clear aliases taken";

/** By address; what makes no sense is left out. */
function readEntries(aliases: unknown): AliasEntries {
  const entries: AliasEntries = new Map();
  for (const [key, value] of Object.entries(aliases ?? {})) {
    const { name, updatedAt } = (value ?? {}) as Partial<AliasEntry>;
    const address = addressFromMatrixId(key);
    if (!isPlainName(address) || typeof updatedAt !== "number") continue;
    if (updatedAt > (entries.get(address)?.updatedAt ?? -1))
      entries.set(address, { name: typeof name === "string" ? name.trim() : "", updatedAt });
  }
  return entries;
}

export const privateKeysOf = ({ hcrypto }: ChatState) => hcrypto.value?.privateKeys ?? [];

export function readAliasRecord(state: ChatState): AliasEntries {
  const sealed = state.service.getAccountData(SEALED_ALIASES_TYPE)?.sealed;
  if (typeof sealed !== "string") return new Map();
  try {
    return readEntries(openRecord(privateKeysOf(state), SEALED_ALIASES_TYPE, sealed));
  } catch (error) {
    console.warn("[chat-store] these names for contacts are not the account's own:", error);
    return new Map();
  }
}

export async function writeAliasRecord(state: ChatState, entries: AliasEntries): Promise<void> {
  const sealed = sealRecord(privateKeysOf(state), SEALED_ALIASES_TYPE, Object.fromEntries(entries));
  await state.service.setAccountData(SEALED_ALIASES_TYPE, { sealed });
}

/**
 * What earlier versions have written in clear: once on each device, and not where another device has sealed them already.
 * A device that still has an earlier version writes them anew; they are sealed when it is updated.
 */
export async function takeClearAliases(
  state: ChatState,
  take: (entries: AliasEntries) => Promise<void>,
): Promise<void> {
  const { service, chatDbKitRef } = state;
  const flags = chatDbKitRef.value?.db.syncState;
  if (!flags || !privateKeysOf(state).length || (await flags.get(CLEAR_TAKEN))) return;
  const entries = readEntries(service.getAccountData(CLEAR_ALIASES_TYPE)?.aliases);
  if (!service.getAccountData(SEALED_ALIASES_TYPE)) await take(entries);
  await flags.put({ key: CLEAR_TAKEN, value: true });
  if (entries.size) await service.setAccountData(CLEAR_ALIASES_TYPE, { aliases: {} });
}
