/**
 * The library keeps the newest events of each room as they came, also the words of those that were taken back or cleared since, and
 * rooms that were left. This empties them.
 */
import type { ISyncResponse } from "matrix-js-sdk/lib/sync-accumulator";
import { CLEAR_TYPE } from "./syncFilter";

/** They hold no words, and without its content an old call would ring at the next start. */
const WORDLESS = /^m\.(reaction$|call\.)/;

interface StoredEvent {
  event_id: string;
  type: string;
  state_key?: string;
  origin_server_ts: number;
  content: object;
  unsigned?: { "m.relations"?: object };
}

export type HeardRooms = Record<string, { _timeline: { event: StoredEvent }[] }>;

/** `news` are among what was heard already. Gives whether anything went that the disk may still have. */
export function eraseDeleted(joinRooms: HeardRooms, news: ISyncResponse): boolean {
  // Who left and was invited anew since the last news hears of the invitation only. With the room as it was still there, the
  // library would take the account for a member at the next start.
  const invitedAnew = Object.keys(news.rooms?.invite ?? {}).filter((roomId) => joinRooms[roomId]);
  for (const roomId of invitedAnew) delete joinRooms[roomId];
  let isChanged = !!invitedAnew.length || !!Object.keys(news.rooms?.leave ?? {}).length;
  for (const [roomId, { timeline, account_data: data }] of Object.entries(news.rooms?.join ?? {})) {
    const ids = (timeline?.events ?? [])
      .filter(({ type }) => type === "m.room.redaction")
      .map((event) => ("redacts" in event && event.redacts) || event.content.redacts);
    const clearing = data?.events.find(({ type }) => type === CLEAR_TYPE);
    const clearedAt = Number(clearing?.content.cleared_at_ts) || 0;
    const isGone = ({ event_id, state_key, origin_server_ts }: StoredEvent) =>
      ids.includes(event_id) || (state_key === undefined && origin_server_ts <= clearedAt);
    for (const { event } of ids.length || clearedAt ? (joinRooms[roomId]?._timeline ?? []) : []) {
      if (!isGone(event) || WORDLESS.test(event.type)) continue;
      event.content = {};
      delete event.unsigned?.["m.relations"]; // its newest edit
      isChanged = true;
    }
  }
  return isChanged;
}
