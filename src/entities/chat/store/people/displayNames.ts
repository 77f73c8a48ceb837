/** What a person is called: the user's own name for the contact, then the chain's, then what rooms say. */
import { addressFromMatrixId, isUsableDisplayName } from "#entities/chat/messages/index";
import type { ChatState } from "../state";

export const getLocalAlias = (state: ChatState, id: string): string | undefined =>
  id ? state.localAliases.value.get(addressFromMatrixId(id)) : undefined;

export const hasLocalAlias = (state: ChatState, id: string): boolean => getLocalAlias(state, id) !== undefined;

export function getDisplayName(state: ChatState, id: string): string {
  return getLocalAlias(state, id) ?? nameWithoutAlias(state, id, isUsableDisplayName);
}

/** The name without the user's own one for the contact. */
export function getCanonicalDisplayName(state: ChatState, id: string): string {
  return nameWithoutAlias(state, id, Boolean);
}

/**
 * A Matrix name is free to choose, a chain name belongs to one account: so the chain's goes first, and who has none there is
 * not called by the other either. It could be that of somebody whom the user knows.
 */
function nameWithoutAlias(state: ChatState, id: string, isUsable: (name?: string) => boolean): string {
  if (!id) return "?";
  const address = addressFromMatrixId(id);
  const memberNames = state.memberDisplayNames.value;
  const chosen = state.profiles.hasNone(address) ? [] : [memberNames.get(id), memberNames.get(address)];
  const names = [state.profiles.getUser(address)?.name, ...chosen];
  return names.find(isUsable) ?? (id.length > 16 ? `${id.slice(0, 8)}…${id.slice(-4)}` : id);
}
