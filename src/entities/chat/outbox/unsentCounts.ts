import type { Ref } from "vue";
import { ChatDatabase, useLiveQuery } from "#entities/chat/db/index";
import { MESSAGE_OP_TYPES } from "./operationQueue";

const WRITTEN = [...MESSAGE_OP_TYPES, "edit_message"];

async function countUnsent(address: string): Promise<number> {
  const db = new ChatDatabase(address);
  try {
    const written = await db.pendingOps.filter(({ type }) => WRITTEN.includes(type)).toArray();
    const rooms = await db.rooms.bulkGet(written.map(({ roomId }) => roomId));
    return rooms.filter((room) => !room?.isDeleted).length; // nothing is sent to a room that the account is no longer in
  } finally {
    db.close();
  }
}

/** How many messages of each account the server doesn't have yet. They go out only while their account is active. */
export function useUnsentCounts(addresses: () => readonly string[]): Ref<ReadonlyMap<string, number>> {
  const count = async () => {
    const counts = new Map<string, number>();
    for (const address of addresses()) counts.set(address, await countUnsent(address));
    return counts;
  };
  return useLiveQuery(count, addresses, new Map<string, number>()).data;
}
