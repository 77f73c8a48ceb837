/**
 * The library stores the newest events of each room as they came, and keeps the words of those that were taken back since.
 * This empties them, a moment later on the disk too.
 */
import type { IndexedDBStore } from "matrix-js-sdk";
import { sleep } from "#shared/lib/timeout";

/** Saving takes the longer the more rooms there are, so those of a moment are emptied together. */
const COLLECT_MS = 1000;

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
  let saving: Promise<void> | undefined;
  const save = async () => {
    await sleep(COLLECT_MS);
    saving = undefined;
    await store.save(true);
  };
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
        saving ??= save();
      }
    }
  };
}
