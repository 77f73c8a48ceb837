/**
 * The rooms of the Matrix library. They are in memory while the page is open, and a worker stores them for the next
 * start, since that takes long with many rooms. If the worker fails, the page stores them itself.
 */
import { MemoryStore } from "matrix-js-sdk";
import type { ISavedSync } from "matrix-js-sdk/lib/store/index";
import type { ISyncResponse } from "matrix-js-sdk/lib/sync-accumulator";
import { prefetchWhenIdle } from "#shared/lib/loading/lazyComponent";
import { databaseWork } from "#shared/lib/storage/backForwardCache";
import { withTimeout } from "#shared/lib/async/timeout";
import type { StoredSync } from "./storedSync";

const LOAD_TIMEOUT_MS = 5000;
const OPEN_TIMEOUT_MS = 15_000;
const CLOSE_TIMEOUT_MS = 10_000;

/** The page needs it only when the worker fails. */
const loadStoredSync = () => import("./storedSync");
prefetchWhenIdle(loadStoredSync);

type RoomStorage = Pick<StoredSync, "keep" | "save" | "close">;
type Opened = [ISavedSync | null, RoomStorage];
export type StoreRequest = [method: "open" | keyof RoomStorage, ...args: unknown[]];

async function openInWorker(name: string): Promise<Opened> {
  const worker = new Worker(new URL("./storedSync.worker.ts", import.meta.url), { type: "module", name });
  const call = <T>(...request: StoreRequest) =>
    new Promise<T>((resolve, reject) => {
      const { port1, port2 } = new MessageChannel();
      const abort = () => worker.terminate(); // one for each call, since `databaseWork` is a set
      databaseWork.add(abort);
      port1.onmessage = ({ data }) => {
        databaseWork.delete(abort);
        port1.close();
        if ("error" in data) reject(new Error(data.error));
        else resolve(data.result);
      };
      worker.postMessage(request, [port2]);
    });
  const opening = new Promise<ISavedSync | null>((resolve, reject) => {
    worker.onerror = ({ message }) => reject(new Error(message));
    const loading = setTimeout(() => reject(new Error("The worker does not load")), LOAD_TIMEOUT_MS);
    worker.onmessage = () => clearTimeout(loading);
    call<ISavedSync | null>("open", false).then(resolve, reject);
  });
  try {
    const saved = await withTimeout(opening, OPEN_TIMEOUT_MS, "Opening the stored state");
    const close = () =>
      withTimeout(call<void>("close"), CLOSE_TIMEOUT_MS, "Closing the stored state").finally(() => worker.terminate());
    return [saved, { keep: (response) => call("keep", response), save: () => call("save"), close }];
  } catch (error) {
    worker.terminate();
    throw error;
  } finally {
    worker.onerror = worker.onmessage = null; // the closures would keep the stored rooms in memory
  }
}

async function openOnPage(name: string): Promise<Opened> {
  const { StoredSync } = await loadStoredSync();
  const stored = new StoredSync(name);
  return [await withTimeout(stored.open(true), OPEN_TIMEOUT_MS, "Opening the stored state"), stored];
}

export class SyncStore extends MemoryStore {
  private saved: ISavedSync | null = null;
  private storage?: RoomStorage;

  constructor(private readonly name: string) {
    super();
  }

  override async startup(): Promise<void> {
    const isNative = indexedDB instanceof IDBFactory; // a replacement lives in the page's memory, out of a worker's reach
    const opened =
      globalThis.Worker && isNative
        ? await openInWorker(this.name).catch((error) => console.warn("[matrix-client] no worker for storing:", error))
        : undefined;
    [this.saved, this.storage] = opened ?? (await openOnPage(this.name));
  }

  override async getSavedSyncToken(): Promise<string | null> {
    return this.saved?.nextBatch ?? null;
  }

  /** The client asks once, at its start. After that the memory is freed. */
  override async getSavedSync(): Promise<ISavedSync | null> {
    const { saved } = this;
    this.saved = null;
    return saved;
  }

  /**
   * Doesn't wait for the disk. After a failed write nothing more is stored: the stored sync token stays behind, and the
   * next start requests everything since.
   */
  override async setSyncData(response: ISyncResponse): Promise<void> {
    this.storage?.keep(response).catch((error: unknown) => {
      console.warn("[matrix-client] sync response not stored:", error);
      this.close();
    });
  }

  override async save(): Promise<void> {
    await this.storage?.save();
  }

  close(): void {
    this.storage?.close().catch(() => {});
    this.storage = undefined;
  }
}
