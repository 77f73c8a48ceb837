import type { Ref } from "vue";
import { ChatDatabase, useLiveQuery } from "#entities/chat/db/index";
import { MESSAGE_OP_TYPES } from "./operationQueue";

const COUNTED_TYPES = [...MESSAGE_OP_TYPES, "edit_message"];

async function countUnsent(address: string): Promise<number> {
  const db = new ChatDatabase(address);
  try {
    const unsent = await db.pendingOps.filter(({ type }) => COUNTED_TYPES.includes(type)).toArray();
    const rooms = await db.rooms.bulkGet(unsent.map(({ roomId }) => roomId));
    return rooms.filter((room) => !room?.isDeleted).length; // messages for rooms that the account has left are never sent
  } finally {
    db.close();
  }
}

/** The number of unsent messages of each account. They are only sent while their account is active. */
export function useUnsentCounts(addresses: () => readonly string[]): Ref<ReadonlyMap<string, number>> {
  const count = async () => {
    const counts = new Map<string, number>();
    for (const address of addresses()) counts.set(address, await countUnsent(address));
    return counts;
  };
  return useLiveQuery(count, addresses, new Map<string, number>()).data;
}
