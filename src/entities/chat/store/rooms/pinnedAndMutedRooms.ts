/** Rooms pinned to the top of the list, and rooms without notifications. Both lists are kept per account on the device. */
import type { ChatState } from "../state";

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

/** Goes from what is stored: another tab may have changed it. */
function store(state: ChatState, list: "pinned" | "muted", change: (ids: Set<string>) => void): void {
  const key = keysOf(state.accountAddress.value)[list];
  const ids = new Set(readIds(key));
  change(ids);
  state[`${list}RoomIds`].value = ids;
  localStorage.setItem(key, JSON.stringify([...ids]));
}

/** Switches to the lists of an account. */
export function bindAccountKeys(state: ChatState, address: string): void {
  state.accountAddress.value = address;
  const keys = keysOf(address);
  state.pinnedRoomIds.value = readIds(keys.pinned);
  state.mutedRoomIds.value = readIds(keys.muted);
}

export function togglePinRoom(state: ChatState, roomId: string): void {
  const isPinned = state.pinnedRoomIds.value.has(roomId);
  store(state, "pinned", (ids) => (isPinned ? ids.delete(roomId) : ids.add(roomId)));
}

/** Mutes here at once, and for the account's other devices when the server can be reached. */
export async function setRoomMute(state: ChatState, roomId: string, muted: boolean): Promise<void> {
  store(state, "muted", (ids) => (muted ? ids.add(roomId) : ids.delete(roomId)));
  try {
    await state.service.setRoomMuted(roomId, muted);
  } catch (error) {
    console.warn("[chat-store] Failed to push mute rule to server:", roomId, muted, error);
  }
}

export const toggleMuteRoom = (state: ChatState, roomId: string): Promise<void> =>
  setRoomMute(state, roomId, !state.mutedRoomIds.value.has(roomId));

/** Adds the rooms muted on other devices. Rooms muted only here stay muted. */
export async function syncMutedRoomsFromMatrix(state: ChatState): Promise<void> {
  try {
    const muted = await state.service.getMutedRoomIds();
    store(state, "muted", (ids) => muted.forEach((roomId) => ids.add(roomId)));
  } catch (error) {
    console.warn("[chat-store] Failed to sync mute rules from Matrix:", error);
  }
}
