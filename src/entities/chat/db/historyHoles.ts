/** Remembers which parts of a room's history are still at the home server only. */
import type { ChatDatabase } from "./database";

/** Between the two times messages may be missing here. */
export interface HistoryHole {
  after: number;
  before: number;
  /** Where the home server goes on backwards; without it, at the newest event of all. */
  token?: string;
  /** Where it goes on forwards, after messages that were jumped to. */
  next?: string;
  /**
   * Hardly anything is missing between the messages stored after this time, though nothing shows it: an earlier version took them
   * for whole, or the newest are the user's own. Who scrolls or jumps there sees them, while the home server is asked or can't be.
   */
  believedAfter?: number;
}

const keyOf = (roomId: string) => `holes:${roomId}`;

export class HistoryHoles {
  constructor(private readonly db: ChatDatabase) {}

  /** The newest first; undefined as long as none of the room's history was ever loaded. */
  async get(roomId: string): Promise<HistoryHole[] | undefined> {
    return (await this.db.syncState.get(keyOf(roomId)))?.value as HistoryHole[] | undefined;
  }

  /** `joinedUpTo`, when given, goes into the room's row at the same time. */
  async change(
    roomId: string,
    change: (holes: HistoryHole[] | undefined) => HistoryHole[] | undefined,
    joinedUpTo?: number,
  ): Promise<void> {
    await this.db.transaction("rw", this.db.syncState, this.db.rooms, async () => {
      const value = change(await this.get(roomId));
      if (value) await this.db.syncState.put({ key: keyOf(roomId), value });
      if (joinedUpTo !== undefined) await this.db.rooms.update(roomId, { joinedUpTo });
    });
  }

  async forget(roomId: string): Promise<void> {
    await this.db.syncState.delete(keyOf(roomId));
  }
}
