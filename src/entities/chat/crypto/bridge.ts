/**
 * Runs encryption's heavy work in workers, and on the page when they fail.
 *
 * The first worker lives as long as the page; others help while there is much to do, such as a long history. When one
 * crashes or falls silent, what it owed is done on the page, and the next job starts another; if none has ever answered
 * anything, no other is tried.
 */
import { settings } from "#shared/config/settings";
import { prefetchWhenIdle } from "#shared/lib/loading/lazyComponent";
import type { CryptoJob, CryptoJobOf, CryptoJobResults } from "./jobs";
import type { CryptoWorkerReply } from "./worker";

/** A worker that owes answers and gives none for so long counts as failed; one that helped and has nothing to do ends. */
const SILENCE_MS = 30_000;
/** Jobs of milliseconds, for which another worker is worth its start. */
const MANY_JOBS = 8;
const MAX_WORKERS = 4;

interface Waiting {
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
}

interface Helper {
  worker: Worker;
  waiting: Map<number, Waiting>;
  silence?: ReturnType<typeof setTimeout>;
}

/** Hardly ever needed on the page. */
const loadJobs = () => import("./jobs");
prefetchWhenIdle(loadJobs);

let helpers: Helper[] = [];
let lastId = 0;
let hasAnswered = false;
let available: boolean | undefined;

/** Whoever has the least to do. */
function findHelper(): Helper {
  const [free] = helpers.toSorted((a, b) => a.waiting.size - b.waiting.size);
  if (!free) return startHelper();
  const isBusy = hasAnswered && free.waiting.size >= MANY_JOBS;
  return isBusy && helpers.length < Math.min(MAX_WORKERS, navigator.hardwareConcurrency / 2) ? startHelper() : free;
}

export const getCryptoWorker = (): Worker => findHelper().worker;

function startHelper(): Helper {
  let worker: Worker;
  try {
    worker = new Worker(new URL("./worker.ts", import.meta.url), { type: "module", name: JSON.stringify(settings) });
  } catch (error) {
    console.error("[CryptoBridge] failed to create worker:", error);
    throw new Error(`Worker error: ${String(error)}`, { cause: error });
  }
  const helper: Helper = { worker, waiting: new Map() };
  worker.onmessage = ({ data }: MessageEvent<CryptoWorkerReply>) => onReply(helper, data);
  worker.onerror = ({ message, filename, lineno }) => {
    console.error("[CryptoBridge] worker error:", message, filename, lineno);
    drop(helper, `Worker error: ${message}`);
  };
  helpers.push(helper);
  return helper;
}

function onReply(helper: Helper, reply: CryptoWorkerReply): void {
  hasAnswered = true;
  const caller = helper.waiting.get(reply.id);
  helper.waiting.delete(reply.id);
  watchSilence(helper);
  if ("error" in reply) caller?.reject(new Error(reply.error || "worker operation failed"));
  else caller?.resolve(reply.result);
}

function watchSilence(helper: Helper): void {
  clearTimeout(helper.silence);
  helper.silence = setTimeout(() => {
    if (helper.waiting.size || helpers.length > 1) drop(helper, "Worker error: no answer");
  }, SILENCE_MS);
}

function drop(helper: Helper, reason: string): void {
  helper.worker.terminate();
  clearTimeout(helper.silence);
  helpers = helpers.filter((other) => other !== helper);
  if (!hasAnswered) available = false;
  for (const { reject } of helper.waiting.values()) reject(new Error(reason));
}

/** Whether work goes to the workers at all. */
export function isCryptoWorkerAvailable(): boolean {
  if (available === undefined) {
    try {
      getCryptoWorker();
      available = true;
    } catch {
      available = false;
    }
  }
  return available;
}

function callCryptoWorker(job: CryptoJob): Promise<unknown> {
  return new Promise((resolve, reject) => {
    const id = ++lastId;
    const helper = findHelper();
    helper.worker.postMessage({ ...job, id }, job.type === "decryptFile" ? [job.data] : []);
    helper.waiting.set(id, { resolve, reject });
    if (helper.waiting.size === 1) watchSilence(helper);
  });
}

const isWorkerFailure = (error: unknown) => error instanceof Error && /^Worker (error|terminated)/.test(error.message);

/** `make` is called again when the worker fails, since it keeps the bytes that it was given. */
export async function runCrypto<T extends keyof CryptoJobResults>(
  make: () => CryptoJobOf<T> | Promise<CryptoJobOf<T>>,
): Promise<CryptoJobResults[T]> {
  if (isCryptoWorkerAvailable()) {
    try {
      return (await callCryptoWorker(await make())) as CryptoJobResults[T];
    } catch (error) {
      if (!isWorkerFailure(error)) throw error;
      console.warn("[hcrypto] crypto worker unavailable, working on main thread:", error);
    }
  }
  const { runCryptoJob } = await loadJobs().catch((cause: unknown) => {
    available = undefined; // the worker may have failed for the same lost connection
    throw new Error("nocode", { cause });
  });
  return (await runCryptoJob(await make())) as CryptoJobResults[T];
}
