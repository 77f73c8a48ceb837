/**
 * What the Matrix library knows of the rooms while the page is open. Between two starts a worker keeps it on the disk, since that
 * takes long with many rooms; the page does so itself where no worker answers.
 */
import { MemoryStore } from "matrix-js-sdk";
import type { ISavedSync } from "matrix-js-sdk/lib/store/index";
import type { ISyncResponse } from "matrix-js-sdk/lib/sync-accumulator";
import { prefetchWhenIdle } from "#shared/lib/loading/lazyComponent";
import { databaseWork } from "#shared/lib/storage/backForwardCache";
import { withTimeout } from "#shared/lib/async/timeout";
import type { StoredSync } from "./storedSync";

/** A worker whose file hangs holds up the start no longer. */
const LOAD_MS = 5000;
const OPEN_MS = 15_000;
const CLOSE_MS = 10_000;

/** Hardly ever needed on the page. */
const loadStoredSync = () => import("./storedSync");
prefetchWhenIdle(loadStoredSync);

type Keeper = Pick<StoredSync, "keep" | "save" | "close">;
type Opened = [ISavedSync | null, Keeper];
export type StoreRequest = [task: "open" | keyof Keeper, ...args: unknown[]];

async function openInWorker(name: string): Promise<Opened> {
  const worker = new Worker(new URL("./storedSync.worker.ts", import.meta.url), { type: "module", name });
  const ask = <T>(...request: StoreRequest) =>
    new Promise<T>((resolve, reject) => {
      const { port1, port2 } = new MessageChannel();
      const cutOff = () => worker.terminate();
      databaseWork.add(cutOff);
      port1.onmessage = ({ data }) => {
        databaseWork.delete(cutOff);
        port1.close();
        if ("error" in data) reject(new Error(data.error));
        else resolve(data.result);
      };
      worker.postMessage(request, [port2]);
    });
  const end = () => worker.terminate();
  const opening = new Promise<ISavedSync | null>((resolve, reject) => {
    worker.onerror = ({ message }) => reject(new Error(message));
    const loading = setTimeout(() => reject(new Error("The worker does not load")), LOAD_MS);
    worker.onmessage = () => clearTimeout(loading);
    ask<ISavedSync | null>("open", false).then(resolve, reject);
  });
  try {
    const saved = await withTimeout(opening, OPEN_MS, "Opening the stored state");
    const close = () => withTimeout(ask<void>("close"), CLOSE_MS, "Closing the stored state").finally(end);
    return [saved, { keep: (news) => ask("keep", news), save: () => ask("save"), close }];
  } catch (error) {
    end();
    throw error;
  } finally {
    worker.onerror = worker.onmessage = null; // they would hold what was saved
  }
}

async function openOnPage(name: string): Promise<Opened> {
  const { StoredSync } = await loadStoredSync();
  const stored = new StoredSync(name);
  return [await withTimeout(stored.open(true), OPEN_MS, "Opening the stored state"), stored];
}

export class SyncStore extends MemoryStore {
  private saved: ISavedSync | null = null;
  private keeper?: Keeper;

  constructor(private readonly name: string) {
    super();
  }

  override async startup(): Promise<void> {
    const isForAll = indexedDB instanceof IDBFactory; // else it lives in the page's memory
    const opened =
      globalThis.Worker && isForAll
        ? await openInWorker(this.name).catch((error) => console.warn("[matrix-client] no worker for storing:", error))
        : undefined;
    [this.saved, this.keeper] = opened ?? (await openOnPage(this.name));
  }

  override async getSavedSyncToken(): Promise<string | null> {
    return this.saved?.nextBatch ?? null;
  }

  /** For the one client that starts with it. */
  override async getSavedSync(): Promise<ISavedSync | null> {
    const { saved } = this;
    this.saved = null;
    return saved;
  }

  /**
   * Doesn't wait for the disk. After a failed write nothing more is stored: the stored sync token stays behind, and the
   * next start requests everything since.
   */
  override async setSyncData(news: ISyncResponse): Promise<void> {
    this.keeper?.keep(news).catch((error: unknown) => {
      console.warn("[matrix-client] news not kept:", error);
      this.close();
    });
  }

  override async save(): Promise<void> {
    await this.keeper?.save();
  }

  close(): void {
    this.keeper?.close().catch(() => {});
    this.keeper = undefined;
  }
}
