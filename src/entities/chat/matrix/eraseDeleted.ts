/**
 * The library stores the newest events of each room as they arrived. This erases their contents once they are redacted,
 * or once the user clears the history of the room.
 */
import type { ISyncResponse } from "matrix-js-sdk/lib/sync-accumulator";
import { CLEAR_TYPE } from "./syncFilter";

/** Reactions and call events hold no text, and an old call without its content would ring at the next start. */
const KEPT_TYPES = /^m\.(reaction$|call\.)/;

interface StoredEvent {
  event_id: string;
  type: string;
  state_key?: string;
  origin_server_ts: number;
  content: object;
  unsigned?: { "m.relations"?: object };
}

export type StoredRooms = Record<string, { _timeline: { event: StoredEvent }[] }>;

/**
 * `response` is the newest sync response, which `joinRooms` includes already. Returns whether anything was erased. Rooms
 * that the account has left count, too: the library has removed them itself.
 */
export function eraseDeleted(joinRooms: StoredRooms, response: ISyncResponse): boolean {
  const { rooms } = response;
  // Between two syncs, the account may have left a room and been invited again. The stored room would make the library
  // take the account for a member at the next start.
  const invitedAgain = Object.keys(rooms?.invite ?? {}).filter((roomId) => joinRooms[roomId]);
  for (const roomId of invitedAgain) delete joinRooms[roomId];
  let isChanged = !!invitedAgain.length || !!Object.keys(rooms?.leave ?? {}).length;
  for (const [roomId, { timeline, account_data: data }] of Object.entries(rooms?.join ?? {})) {
    const redactedIds = (timeline?.events ?? [])
      .filter(({ type }) => type === "m.room.redaction")
      .map((event) => ("redacts" in event && event.redacts) || event.content.redacts);
    const clearing = data?.events.find(({ type }) => type === CLEAR_TYPE);
    const clearedAt = Number(clearing?.content.cleared_at_ts) || 0;
    if (!redactedIds.length && !clearedAt) continue;
    const isDeleted = ({ event_id, state_key, origin_server_ts }: StoredEvent) =>
      redactedIds.includes(event_id) || (state_key === undefined && origin_server_ts <= clearedAt);
    for (const { event } of joinRooms[roomId]?._timeline ?? []) {
      if (!isDeleted(event) || KEPT_TYPES.test(event.type)) continue;
      event.content = {};
      delete event.unsigned?.["m.relations"]; // has the newest edit
      isChanged = true;
    }
  }
  return isChanged;
}
