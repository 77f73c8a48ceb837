/**
 * What a person is called: the user's own name for the contact, then the chain's, which belongs to one account. A
 * Matrix name never counts: who has none on the chain is called by the address, and who is no account of the platform
 * by the whole Matrix id.
 */
import { until } from "@vueuse/core";
import { addressFromMatrixId, isUsableDisplayName, userIdOf } from "#entities/chat/messages/index";
import { CHAIN_ADDRESS_PATTERN } from "#entities/platform/chainAddress";
import type { ChatState } from "../state";

const PROFILE_PATIENCE_MS = 3000;

export const getLocalAlias = (state: ChatState, id: string): string | undefined =>
  id ? state.people.localAliases.value.get(addressFromMatrixId(id)) : undefined;

export const hasLocalAlias = (state: ChatState, id: string): boolean => getLocalAlias(state, id) !== undefined;

export const getDisplayName = (state: ChatState, id: string): string =>
  getLocalAlias(state, id) ?? getCanonicalDisplayName(state, id);

/** The name without the user's own one for the contact. */
export function getCanonicalDisplayName(state: ChatState, id: string): string {
  if (!id) return "?";
  const address = addressFromMatrixId(id);
  const name = state.profiles.getUser(address)?.name;
  if (isUsableDisplayName(name)) return name;
  return CHAIN_ADDRESS_PATTERN.test(address) ? `${address.slice(0, 8)}…${address.slice(-4)}` : userIdOf(address);
}

/** For a notice, which nobody corrects afterwards: gives a profile that is not here yet a moment to come. */
export async function awaitDisplayName(state: ChatState, id: string): Promise<string> {
  const { getUser, hasNone, enqueueProfiles } = state.profiles;
  const address = addressFromMatrixId(id);
  if (!getUser(address)) enqueueProfiles([address]);
  await until(() => !!getUser(address) || hasNone(address)).toBe(true, { timeout: PROFILE_PATIENCE_MS });
  return getDisplayName(state, id);
}
