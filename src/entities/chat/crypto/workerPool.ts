/**
 * Runs the expensive jobs of encryption in a pool of workers, or on the page when they fail.
 *
 * One worker is always kept. Others are added under load, such as for a long history, and end when
 * they are idle. When a worker crashes or stops responding, its pending jobs run on the page, and the next job starts a
 * new worker. If no worker has ever responded, no other is started.
 */
import { settings } from "#shared/config/settings";
import { prefetchWhenIdle } from "#shared/lib/loading/lazyComponent";
import type { CryptoJob, CryptoJobOf, CryptoJobResults } from "./jobs";
import type { CryptoWorkerReply } from "./worker";

/** After this time without a response, a worker with jobs has failed, and an additional one without jobs is ended. */
const RESPONSE_TIMEOUT_MS = 30_000;
/** With so many pending jobs of some milliseconds each, another worker is worth its start. */
const MIN_JOBS_FOR_NEW_WORKER = 8;
const MAX_WORKERS = 4;

interface PendingJob {
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
}

interface PoolWorker {
  worker: Worker;
  pending: Map<number, PendingJob>;
  timeout?: ReturnType<typeof setTimeout>;
}

/** The page needs them only when the workers fail. */
const loadJobs = () => import("./jobs");
prefetchWhenIdle(loadJobs);

let pool: PoolWorker[] = [];
let lastId = 0;
let hasResponded = false;
let isAvailable: boolean | undefined;

function leastBusyWorker(): PoolWorker {
  const [leastBusy] = pool.toSorted((a, b) => a.pending.size - b.pending.size);
  if (!leastBusy) return startWorker();
  const needsAnother = hasResponded && leastBusy.pending.size >= MIN_JOBS_FOR_NEW_WORKER;
  return needsAnother && pool.length < Math.min(MAX_WORKERS, navigator.hardwareConcurrency / 2)
    ? startWorker()
    : leastBusy;
}

export const getCryptoWorker = (): Worker => leastBusyWorker().worker;

function startWorker(): PoolWorker {
  let worker: Worker;
  try {
    worker = new Worker(new URL("./worker.ts", import.meta.url), { type: "module", name: JSON.stringify(settings) });
  } catch (error) {
    console.error("[CryptoBridge] failed to create worker:", error);
    throw new Error(`Worker error: ${String(error)}`, { cause: error });
  }
  const added: PoolWorker = { worker, pending: new Map() };
  worker.onmessage = ({ data }: MessageEvent<CryptoWorkerReply>) => onReply(added, data);
  worker.onerror = ({ message, filename, lineno }) => {
    console.error("[CryptoBridge] worker error:", message, filename, lineno);
    removeWorker(added, `Worker error: ${message}`);
  };
  pool.push(added);
  return added;
}

function onReply(from: PoolWorker, reply: CryptoWorkerReply): void {
  hasResponded = true;
  const job = from.pending.get(reply.id);
  from.pending.delete(reply.id);
  restartTimeout(from);
  if ("error" in reply) job?.reject(new Error(reply.error || "worker operation failed"));
  else job?.resolve(reply.result);
}

function restartTimeout(watched: PoolWorker): void {
  clearTimeout(watched.timeout);
  watched.timeout = setTimeout(() => {
    if (watched.pending.size || pool.length > 1) removeWorker(watched, "Worker error: no answer");
  }, RESPONSE_TIMEOUT_MS);
}

function removeWorker(removed: PoolWorker, reason: string): void {
  removed.worker.terminate();
  clearTimeout(removed.timeout);
  pool = pool.filter((other) => other !== removed);
  if (!hasResponded) isAvailable = false;
  for (const { reject } of removed.pending.values()) reject(new Error(reason));
}

/** False when no worker can be started, or none has responded. */
export function isCryptoWorkerAvailable(): boolean {
  if (isAvailable === undefined) {
    try {
      getCryptoWorker();
      isAvailable = true;
    } catch {
      isAvailable = false;
    }
  }
  return isAvailable;
}

function callCryptoWorker(job: CryptoJob): Promise<unknown> {
  return new Promise((resolve, reject) => {
    const id = ++lastId;
    const chosen = leastBusyWorker();
    chosen.worker.postMessage({ ...job, id }, job.type === "decryptFile" ? [job.data] : []);
    chosen.pending.set(id, { resolve, reject });
    if (chosen.pending.size === 1) restartTimeout(chosen);
  });
}

const isWorkerFailure = (error: unknown) => error instanceof Error && /^Worker (error|terminated)/.test(error.message);

/** `createJob` is called again when the worker fails, since the bytes of the first job were transferred to it. */
export async function runCrypto<T extends keyof CryptoJobResults>(
  createJob: () => CryptoJobOf<T> | Promise<CryptoJobOf<T>>,
): Promise<CryptoJobResults[T]> {
  if (isCryptoWorkerAvailable()) {
    try {
      return (await callCryptoWorker(await createJob())) as CryptoJobResults[T];
    } catch (error) {
      if (!isWorkerFailure(error)) throw error;
      console.warn("[hcrypto] crypto worker unavailable, working on main thread:", error);
    }
  }
  const { runCryptoJob } = await loadJobs().catch((cause: unknown) => {
    isAvailable = undefined; // the worker may have failed for the same reason, a lost connection
    throw new Error("nocode", { cause });
  });
  return (await runCryptoJob(await createJob())) as CryptoJobResults[T];
}
