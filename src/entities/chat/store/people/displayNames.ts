/**
 * The names shown for people: the user's own alias for the contact, else the name on the chain, which belongs to one
 * account, else the address. Matrix display names are not used, since anybody can choose any. Users without an account of
 * the platform are shown by their Matrix id.
 */
import { until } from "@vueuse/core";
import { addressFromMatrixId, isUsableDisplayName, userIdOf } from "#entities/chat/messages/index";
import { CHAIN_ADDRESS_PATTERN } from "#entities/platform/chainAddress";
import type { ChatState } from "../state";

const PROFILE_TIMEOUT_MS = 3000;

export const getLocalAlias = (state: ChatState, id: string): string | undefined =>
  id ? state.people.localAliases.value.get(addressFromMatrixId(id)) : undefined;

export const hasLocalAlias = (state: ChatState, id: string): boolean => getLocalAlias(state, id) !== undefined;

export const getDisplayName = (state: ChatState, id: string): string =>
  getLocalAlias(state, id) ?? getCanonicalDisplayName(state, id);

/** The name without the user's alias. */
export function getCanonicalDisplayName(state: ChatState, id: string): string {
  if (!id) return "?";
  const address = addressFromMatrixId(id);
  const name = state.profiles.getUser(address)?.name;
  if (isUsableDisplayName(name)) return name;
  return CHAIN_ADDRESS_PATTERN.test(address) ? `${address.slice(0, 8)}…${address.slice(-4)}` : userIdOf(address);
}

/** Waits a moment for a missing profile. For notifications, which can't be corrected afterwards. */
export async function awaitDisplayName(state: ChatState, id: string): Promise<string> {
  const { getUser, hasNoProfile, enqueueProfiles } = state.profiles;
  const address = addressFromMatrixId(id);
  if (!getUser(address)) enqueueProfiles([address]);
  await until(() => !!getUser(address) || hasNoProfile(address)).toBe(true, { timeout: PROFILE_TIMEOUT_MS });
  return getDisplayName(state, id);
}
