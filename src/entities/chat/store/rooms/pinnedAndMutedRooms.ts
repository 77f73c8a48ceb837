/**
 * Rooms pinned to the top of the list, and rooms without notifications. Both lists are in local storage for each account,
 * where all tabs share them. Muted rooms are also synced with the server, for the account's other devices.
 */
import { onScopeDispose } from "vue";
import type { ChatState } from "../state";
import { storeIfSpace } from "#shared/lib/storage/storageQuota";

const LISTS = {
  pinned: "chat_pinned_rooms",
  muted: "chat_muted_rooms",
  /** Muted or unmuted here, but not on the server yet. */
  unsynced: "chat_untold_mutes",
  /** Muted on the server at the last sync. */
  mutedOnServer: "chat_known_mutes",
};
type List = keyof typeof LISTS;

const SYNC_RETRY_MS = 30_000;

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

const loadPinned = (state: ChatState) => (state.rooms.pinnedRoomIds.value = readIds(state, "pinned"));
const loadMuted = (state: ChatState) => (state.rooms.mutedRoomIds.value = readIds(state, "muted"));

/** Changes the stored list, since another tab may have changed it too. */
function changeList(state: ChatState, list: List, change: (ids: Set<string>) => void): void {
  if (state.closeSignal.aborted) return; // a logout has removed the account's lists
  const ids = new Set(readIds(state, list));
  change(ids);
  if (list === "pinned" || list === "muted") state.rooms[`${list}RoomIds`].value = ids;
  storeIfSpace(keyOf(state, list), JSON.stringify([...ids]));
}

/** Switches to the lists of an account. */
export function bindAccountKeys(state: ChatState, address: string): void {
  state.accountAddress.value = address;
  loadPinned(state);
  loadMuted(state);
}

/** Takes over the changes of other tabs. */
export function watchPinnedAndMutedRooms(state: ChatState): void {
  if (typeof document === "undefined") return;
  const reload = ({ key }: StorageEvent) => {
    if (key === keyOf(state, "pinned")) loadPinned(state);
    if (key === keyOf(state, "muted")) loadMuted(state);
  };
  addEventListener("storage", reload);
  onScopeDispose(() => removeEventListener("storage", reload));
}

export function togglePinRoom(state: ChatState, roomId: string): void {
  const isPinned = state.rooms.pinnedRoomIds.value.has(roomId);
  changeList(state, "pinned", (ids) => (isPinned ? ids.delete(roomId) : ids.add(roomId)));
}

/** Mutes on this device at once, and on the server as soon as it can be reached. */
export async function setRoomMute(state: ChatState, roomId: string, muted: boolean): Promise<void> {
  changeList(state, "muted", (ids) => (muted ? ids.add(roomId) : ids.delete(roomId)));
  changeList(state, "unsynced", (ids) => ids.add(roomId));
  await pushMute(state, roomId);
}

/** Sends the user's latest choice, after the requests for earlier ones. */
const pushMute = (state: ChatState, roomId: string): Promise<void> =>
  state.service.runExclusive(`mute ${roomId}`, async () => {
    const isMuted = () => readIds(state, "muted").has(roomId);
    const muted = isMuted();
    try {
      await state.service.setRoomMuted(roomId, muted);
      if (isMuted() === muted) changeList(state, "unsynced", (ids) => ids.delete(roomId));
    } catch (error) {
      console.warn("[chat-store] Failed to push mute rule to server:", roomId, muted, error);
      state.timers.start("sync mutes", SYNC_RETRY_MS, () => void syncMutedRoomsFromMatrix(state));
    }
  });

export const toggleMuteRoom = (state: ChatState, roomId: string): Promise<void> =>
  setRoomMute(state, roomId, !state.rooms.mutedRoomIds.value.has(roomId));

/** Sends the changes that the server doesn't have yet, and applies those of other devices. */
export async function syncMutedRoomsFromMatrix(state: ChatState): Promise<void> {
  const unsynced = readIds(state, "unsynced");
  await Promise.all([...unsynced].map((roomId) => pushMute(state, roomId)));
  const storedList = () => localStorage.getItem(keyOf(state, "mutedOnServer"));
  const before = storedList();
  try {
    const mutedOnServer = await state.service.getMutedRoomIds();
    if (storedList() === before) applyServerMutes(state, mutedOnServer); // otherwise a sync has brought a newer list
  } catch (error) {
    console.warn("[chat-store] Failed to sync mute rules from Matrix:", error);
  }
}

/** `mutedOnServer`: the server's whole list. Rooms muted only on this device stay muted. */
export function applyServerMutes(state: ChatState, mutedOnServer: string[]): void {
  const changedHere = readIds(state, "unsynced");
  const unmuted = [...readIds(state, "mutedOnServer")].filter((roomId) => !mutedOnServer.includes(roomId));
  changeList(state, "muted", (ids) => {
    for (const roomId of unmuted) if (!changedHere.has(roomId)) ids.delete(roomId);
    for (const roomId of mutedOnServer) if (!changedHere.has(roomId)) ids.add(roomId);
  });
  changeList(state, "mutedOnServer", (ids) => {
    ids.clear();
    for (const roomId of mutedOnServer) ids.add(roomId);
  });
}
