/** Rooms that were left while the database took nothing: the next start marks them, should the page close before. */
import type { DeleteReason } from "#entities/chat/types";
import { useStoredValue } from "#shared/lib/storedValue";
import type { ChatState } from "../state";

const stored = ({ accountAddress }: ChatState) =>
  useStoredValue<Record<string, DeleteReason>>(`unstored_leavings:${accountAddress.value}`, {});

export const unstoredLeavings = (state: ChatState) => Object.entries(stored(state).value);

/** Without a reason the room needs no mark any more. */
export function noteUnstoredLeaving(state: ChatState, roomId: string, reason?: DeleteReason): void {
  const { value, setLSValue } = stored(state);
  if (value[roomId] === reason) return;
  setLSValue({ ...value, [roomId]: reason! }); // JSON drops what is undefined
}
