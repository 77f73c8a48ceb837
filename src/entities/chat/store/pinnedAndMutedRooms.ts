/** Rooms pinned to the top of the list, and rooms without notifications. Both lists are kept per account on the device. */
import { getMatrixClientService } from "#entities/chat/matrix/index";
import type { ChatState } from "./state";

const keysOf = (address: string) => {
  const suffix = address && `:${address}`;
  return { pinned: `chat_pinned_rooms${suffix}`, muted: `chat_muted_rooms${suffix}` };
};

function readIds(key: string): ReadonlySet<string> {
  try {
    const ids: unknown = JSON.parse(localStorage.getItem(key) ?? "[]");
    return new Set(Array.isArray(ids) ? ids.filter((id) => typeof id === "string") : []);
  } catch {
    return new Set();
  }
}

function save(state: ChatState): void {
  const keys = keysOf(state.accountAddress.value);
  localStorage.setItem(keys.pinned, JSON.stringify([...state.pinnedRoomIds.value]));
  localStorage.setItem(keys.muted, JSON.stringify([...state.mutedRoomIds.value]));
}

function withMember(ids: ReadonlySet<string>, id: string, isMember: boolean): ReadonlySet<string> {
  const changed = new Set(ids);
  if (isMember) changed.add(id);
  else changed.delete(id);
  return changed;
}

/** Switches to the lists of an account. */
export function bindAccountKeys(state: ChatState, address: string): void {
  state.accountAddress.value = address;
  const keys = keysOf(address);
  state.pinnedRoomIds.value = readIds(keys.pinned);
  state.mutedRoomIds.value = readIds(keys.muted);
}

export function togglePinRoom(state: ChatState, roomId: string): void {
  const pinned = state.pinnedRoomIds.value;
  state.pinnedRoomIds.value = withMember(pinned, roomId, !pinned.has(roomId));
  save(state);
}

/** Mutes here at once, and for the account's other devices when the server can be reached. */
export async function setRoomMute(state: ChatState, roomId: string, muted: boolean): Promise<void> {
  state.mutedRoomIds.value = withMember(state.mutedRoomIds.value, roomId, muted);
  save(state);
  try {
    await getMatrixClientService().setRoomMuted(roomId, muted);
  } catch (error) {
    console.warn("[chat-store] Failed to push mute rule to server:", roomId, muted, error);
  }
}

export const toggleMuteRoom = (state: ChatState, roomId: string): Promise<void> =>
  setRoomMute(state, roomId, !state.mutedRoomIds.value.has(roomId));

/** Adds the rooms muted on other devices. Rooms muted only here stay muted. */
export async function syncMutedRoomsFromMatrix(state: ChatState): Promise<void> {
  const address = state.accountAddress.value;
  try {
    const muted = await getMatrixClientService().getMutedRoomIds();
    if (address !== state.accountAddress.value) return;
    state.mutedRoomIds.value = new Set([...state.mutedRoomIds.value, ...muted]);
    save(state);
  } catch (error) {
    console.warn("[chat-store] Failed to sync mute rules from Matrix:", error);
  }
}
