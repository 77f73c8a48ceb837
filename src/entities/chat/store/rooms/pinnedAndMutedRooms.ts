/**
 * Rooms pinned to the top of the list, and rooms without notifications. Both lists are kept per account on the device, where
 * all tabs share them. The server has the muted ones too, for the account's other devices.
 */
import { onScopeDispose } from "vue";
import type { ChatState } from "../state";
import { storeIfSpace } from "#shared/lib/storage/storageQuota";

const LISTS = {
  pinned: "chat_pinned_rooms",
  muted: "chat_muted_rooms",
  /** Muted or no longer muted here, which the server doesn't know yet. */
  untold: "chat_untold_mutes",
  /** Muted on the server when it was last asked. */
  known: "chat_known_mutes",
};
type List = keyof typeof LISTS;

const TELL_AGAIN_MS = 30_000;

const keyOf = ({ accountAddress: { value: address } }: ChatState, list: List) =>
  LISTS[list] + (address && `:${address}`);

function readIds(state: ChatState, list: List): ReadonlySet<string> {
  try {
    const ids: unknown = JSON.parse(localStorage.getItem(keyOf(state, list)) ?? "[]");
    return new Set(Array.isArray(ids) ? ids.filter((id) => typeof id === "string") : []);
  } catch {
    return new Set();
  }
}

const showPinned = (state: ChatState) => (state.rooms.pinnedRoomIds.value = readIds(state, "pinned"));
const showMuted = (state: ChatState) => (state.rooms.mutedRoomIds.value = readIds(state, "muted"));

/** Goes from what is stored: another tab may have changed it. */
function store(state: ChatState, list: List, change: (ids: Set<string>) => void): void {
  if (state.closeSignal.aborted) return; // after a logout nothing may stay
  const ids = new Set(readIds(state, list));
  change(ids);
  if (list === "pinned" || list === "muted") state.rooms[`${list}RoomIds`].value = ids;
  storeIfSpace(keyOf(state, list), JSON.stringify([...ids]));
}

/** Switches to the lists of an account. */
export function bindAccountKeys(state: ChatState, address: string): void {
  state.accountAddress.value = address;
  showPinned(state);
  showMuted(state);
}

/** Follows the other tabs. */
export function watchPinnedAndMutedRooms(state: ChatState): void {
  if (typeof document === "undefined") return;
  const follow = ({ key }: StorageEvent) => {
    if (key === keyOf(state, "pinned")) showPinned(state);
    if (key === keyOf(state, "muted")) showMuted(state);
  };
  addEventListener("storage", follow);
  onScopeDispose(() => removeEventListener("storage", follow));
}

export function togglePinRoom(state: ChatState, roomId: string): void {
  const isPinned = state.rooms.pinnedRoomIds.value.has(roomId);
  store(state, "pinned", (ids) => (isPinned ? ids.delete(roomId) : ids.add(roomId)));
}

/** Mutes here at once, and for the account's other devices as soon as the server can be reached. */
export async function setRoomMute(state: ChatState, roomId: string, muted: boolean): Promise<void> {
  store(state, "muted", (ids) => (muted ? ids.add(roomId) : ids.delete(roomId)));
  store(state, "untold", (ids) => ids.add(roomId));
  await tellMute(state, roomId);
}

async function tellMute(state: ChatState, roomId: string): Promise<void> {
  const isMuted = () => readIds(state, "muted").has(roomId);
  const muted = isMuted();
  try {
    await state.service.setRoomMuted(roomId, muted);
    if (isMuted() === muted) store(state, "untold", (ids) => ids.delete(roomId));
  } catch (error) {
    console.warn("[chat-store] Failed to push mute rule to server:", roomId, muted, error);
    state.timers.start("tell mutes", TELL_AGAIN_MS, () => void syncMutedRoomsFromMatrix(state));
  }
}

export const toggleMuteRoom = (state: ChatState, roomId: string): Promise<void> =>
  setRoomMute(state, roomId, !state.rooms.mutedRoomIds.value.has(roomId));

/** Tells the server what it doesn't know yet, and takes over what was changed on other devices. */
export async function syncMutedRoomsFromMatrix(state: ChatState): Promise<void> {
  const untold = readIds(state, "untold");
  await Promise.all([...untold].map((roomId) => tellMute(state, roomId)));
  const known = () => localStorage.getItem(keyOf(state, "known"));
  const before = known();
  try {
    const rules = await state.service.getMutedRoomIds();
    if (known() === before) applyServerMutes(state, rules); // else the sync has told newer ones meanwhile
  } catch (error) {
    console.warn("[chat-store] Failed to sync mute rules from Matrix:", error);
  }
}

/** All that are muted on the server. Rooms muted only here stay muted. */
export function applyServerMutes(state: ChatState, rules: string[]): void {
  const changedHere = readIds(state, "untold");
  const unmuted = [...readIds(state, "known")].filter((roomId) => !rules.includes(roomId));
  store(state, "muted", (ids) => {
    for (const roomId of unmuted) if (!changedHere.has(roomId)) ids.delete(roomId);
    for (const roomId of rules) if (!changedHere.has(roomId)) ids.add(roomId);
  });
  store(state, "known", (ids) => {
    ids.clear();
    for (const roomId of rules) ids.add(roomId);
  });
}
