/**
 * The library stores the newest events of each room as they came, and keeps the words of those that were taken back since.
 * This empties them, on the disk too: at once, or a little later where many are taken back one after the other.
 */
import type { IndexedDBStore } from "matrix-js-sdk";

const SAVE_PAUSE_MS = 15_000;

interface StoredEvent {
  event_id: string;
  type: string;
  content: object;
  unsigned?: { "m.relations"?: object };
}

/** Private in the library's types. */
interface Backend {
  syncAccumulator?: { joinRooms: Record<string, { _timeline: { event: StoredEvent }[] }> };
}

export function forgetTakenBack(store: IndexedDBStore): void {
  const { setSyncData } = store;
  let savedAt = 0;
  let isUnsaved = false;
  store.setSyncData = async (news) => {
    await setSyncData(news);
    const { joinRooms = {} } = (store.backend as Backend).syncAccumulator ?? {};
    for (const [roomId, { timeline }] of Object.entries(news.rooms?.join ?? {})) {
      const ids = (timeline?.events ?? [])
        .filter(({ type }) => type === "m.room.redaction")
        .map((event) => ("redacts" in event && event.redacts) || event.content.redacts);
      for (const { event } of ids.length ? (joinRooms[roomId]?._timeline ?? []) : []) {
        if (!ids.includes(event.event_id) || event.type === "m.reaction") continue;
        event.content = {};
        delete event.unsigned?.["m.relations"]; // its newest edit
        isUnsaved = true;
      }
    }
    if (!isUnsaved || Date.now() - savedAt < SAVE_PAUSE_MS) return; // the next news come within a minute
    isUnsaved = false;
    savedAt = Date.now();
    await store.save(true);
  };
}
