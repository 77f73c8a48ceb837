/**
 * What the Matrix library has heard of all rooms, as it lies on the disk between two starts, in the library's own form. It is read
 * and written as a whole.
 */
import type { ISavedSync } from "matrix-js-sdk/lib/store/index";
import { LocalIndexedDBStoreBackend } from "matrix-js-sdk/lib/store/indexeddb-local-backend.js";
import type { IRooms, ISyncResponse } from "matrix-js-sdk/lib/sync-accumulator";
import { eraseDeleted, type HeardRooms } from "./eraseDeleted";
import { truncateState } from "./truncateState";

const SAVE_EVERY_MS = 300_000;
/** Saving takes the longer the more rooms there are, so what was deleted in a moment goes from the disk together. */
const COLLECT_MS = 1000;

/** Private in the library's types. */
interface Heard {
  joinRooms: HeardRooms;
  inviteRooms: IRooms["invite"];
}

export class StoredSync {
  private readonly backend: LocalIndexedDBStoreBackend;
  private readonly heard: Heard;
  private saving = Promise.resolve();
  private savedAt = 0;
  private isDeletionUnsaved = false;

  constructor(name: string) {
    this.backend = new LocalIndexedDBStoreBackend(indexedDB, name);
    this.heard = (this.backend as unknown as { syncAccumulator: Heard }).syncAccumulator;
  }

  /** What was saved last; `copy` for somebody who changes it. */
  async open(copy: boolean): Promise<ISavedSync | null> {
    await this.backend.connect();
    // as earlier versions have stored them
    for (const { invite_state: state } of Object.values(this.heard.inviteRooms))
      truncateState(state?.events ?? [], true);
    const saved = await this.backend.getSavedSync(copy);
    // the state of each room is there twice, and the client would go through both
    for (const room of Object.values(saved?.roomsData.join ?? {})) room.state = { events: [] };
    return saved;
  }

  async keep(news: ISyncResponse): Promise<void> {
    await this.backend.setSyncData(news);
    if (eraseDeleted(this.heard.joinRooms, news) && !this.isDeletionUnsaved) {
      this.isDeletionUnsaved = true;
      setTimeout(() => this.isDeletionUnsaved && void this.save(), COLLECT_MS);
    }
    if (Date.now() - this.savedAt > SAVE_EVERY_MS) void this.save();
  }

  /**
   * A failed save loses nothing: the sync token is stored together with the data, so the next start requests the rest
   * again.
   */
  async save(): Promise<void> {
    this.savedAt = Date.now();
    this.isDeletionUnsaved = false;
    this.saving = this.saving
      .then(() => this.backend.syncToDatabase([]))
      .catch((error: unknown) => console.warn("[matrix-client] state not saved:", error));
    await this.saving;
  }

  async close(): Promise<void> {
    if (this.isDeletionUnsaved) void this.save();
    await this.saving;
    await this.backend.destroy();
  }
}
