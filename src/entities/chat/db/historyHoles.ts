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
}

const keyOf = (roomId: string) => `holes:${roomId}`;

export class HistoryHoles {
  constructor(private readonly db: ChatDatabase) {}

  /** The newest first; undefined as long as none of the room's history was ever loaded. */
  async get(roomId: string): Promise<HistoryHole[] | undefined> {
    return (await this.db.syncState.get(keyOf(roomId)))?.value as HistoryHole[] | undefined;
  }

  async change(roomId: string, change: (holes: HistoryHole[] | undefined) => HistoryHole[] | undefined): Promise<void> {
    await this.db.transaction("rw", this.db.syncState, async () => {
      const value = change(await this.get(roomId));
      if (value) await this.db.syncState.put({ key: keyOf(roomId), value });
    });
  }

  async forget(roomId: string): Promise<void> {
    await this.db.syncState.delete(keyOf(roomId));
  }
}
