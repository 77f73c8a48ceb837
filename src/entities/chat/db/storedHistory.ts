/** Stores the gaps in the history of each room. The messages in a gap are only on the home server. */
import type { ChatDatabase } from "./database";

/** A gap between two times. The fields are stored under these names. */
export interface HistoryGap {
  after: number;
  before: number;
  /** Pagination token for loading backwards from the end of the gap. Without it, loading begins at the room's newest event. */
  token?: string;
  /** Pagination token for loading forwards from the start of the gap, behind messages that the user has jumped to. */
  next?: string;
  /**
   * Messages that are stored within the gap, after this time, are shown even before the gap is filled, since hardly any can be
   * missing between them. Either an older version stored them without recording every gap, or the newest are the user's own.
   * Own messages are stored when they are sent, so they don't prove that no earlier message of others is missing.
   */
  believedAfter?: number;
}

/** This key is stored on devices: it is older than the class's name. */
const keyOf = (roomId: string) => `holes:${roomId}`;

export class StoredHistory {
  constructor(private readonly db: ChatDatabase) {}

  /** The newest gap first. Undefined until any history of the room was loaded. */
  async getGaps(roomId: string): Promise<HistoryGap[] | undefined> {
    return (await this.db.syncState.get(keyOf(roomId)))?.value as HistoryGap[] | undefined;
  }

  /** `joinedUpTo` (see `LocalRoom`) is stored in the same transaction. */
  async changeGaps(
    roomId: string,
    change: (gaps: HistoryGap[] | undefined) => HistoryGap[] | undefined,
    joinedUpTo?: number,
  ): Promise<void> {
    await this.db.transaction("rw", this.db.syncState, this.db.rooms, async () => {
      const value = change(await this.getGaps(roomId));
      if (value) await this.db.syncState.put({ key: keyOf(roomId), value });
      if (joinedUpTo !== undefined) await this.db.rooms.update(roomId, { joinedUpTo });
    });
  }

  async forget(roomId: string): Promise<void> {
    await this.db.syncState.delete(keyOf(roomId));
  }
}
