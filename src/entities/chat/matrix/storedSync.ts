/**
 * Stores the rooms of the Matrix library between two starts, in the library's own format. They are read and written as
 * a whole.
 */
import type { ISavedSync } from "matrix-js-sdk/lib/store/index";
import { LocalIndexedDBStoreBackend } from "matrix-js-sdk/lib/store/indexeddb-local-backend.js";
import type { IRooms, ISyncResponse } from "matrix-js-sdk/lib/sync-accumulator";
import { eraseDeleted, type StoredRooms } from "./eraseDeleted";
import { truncateState } from "./truncateState";

const SAVE_INTERVAL_MS = 300_000;
/** Deletions within this time are saved together, since saving many rooms takes long. */
const SAVE_DELETION_DELAY_MS = 1000;

/** Merges the sync responses. Private in the library's types. */
interface Accumulator {
  joinRooms: StoredRooms;
  inviteRooms: IRooms["invite"];
}

export class StoredSync {
  private readonly backend: LocalIndexedDBStoreBackend;
  private readonly accumulator: Accumulator;
  private saving = Promise.resolve();
  private savedAt = 0;
  private isDeletionUnsaved = false;

  constructor(name: string) {
    this.backend = new LocalIndexedDBStoreBackend(indexedDB, name);
    this.accumulator = (this.backend as unknown as { syncAccumulator: Accumulator }).syncAccumulator;
  }

  /** Returns the stored rooms; as a `copy` if the caller changes them. */
  async open(copy: boolean): Promise<ISavedSync | null> {
    await this.backend.connect();
    // earlier versions have stored long names and texts in invitations
    for (const { invite_state: state } of Object.values(this.accumulator.inviteRooms))
      truncateState(state?.events ?? [], true);
    const saved = await this.backend.getSavedSync(copy);
    // each room comes with its state before and after its newest events, and the client would process both
    for (const room of Object.values(saved?.roomsData.join ?? {})) room.state = { events: [] };
    return saved;
  }

  /** Merges a sync response into the stored rooms. They are written to the disk from time to time. */
  async keep(response: ISyncResponse): Promise<void> {
    await this.backend.setSyncData(response);
    if (eraseDeleted(this.accumulator.joinRooms, response) && !this.isDeletionUnsaved) {
      this.isDeletionUnsaved = true;
      setTimeout(() => this.isDeletionUnsaved && void this.save(), SAVE_DELETION_DELAY_MS);
    }
    if (Date.now() - this.savedAt > SAVE_INTERVAL_MS) void this.save();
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
