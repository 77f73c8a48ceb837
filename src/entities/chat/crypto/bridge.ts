/**
 * Runs encryption's heavy work in a worker, and on the page when the worker fails.
 *
 * The worker lives as long as the page. When it crashes or falls silent, what it owed is done on the page, and the next
 * job starts another; one that never answered anything is not tried again.
 */
import { settings } from "#shared/config/settings";
import { runCryptoJob, type CryptoJob, type CryptoJobOf, type CryptoJobResults } from "./jobs";
import type { CryptoWorkerReply } from "./worker";

/** A worker that owes answers and gives none for so long counts as failed. */
const SILENCE_MS = 30_000;

interface Waiting {
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
}

let worker: Worker | undefined;
let lastId = 0;
let hasAnswered = false;
let available: boolean | undefined;
let silence: ReturnType<typeof setTimeout> | undefined;
const waiting = new Map<number, Waiting>();

export function getCryptoWorker(): Worker {
  if (worker) return worker;
  try {
    worker = new Worker(new URL("./worker.ts", import.meta.url), { type: "module", name: JSON.stringify(settings) });
  } catch (error) {
    console.error("[CryptoBridge] failed to create worker:", error);
    throw new Error(`Worker error: ${String(error)}`, { cause: error });
  }
  worker.onmessage = ({ data }: MessageEvent<CryptoWorkerReply>) => onReply(data);
  worker.onerror = ({ message, filename, lineno }) => {
    console.error("[CryptoBridge] worker error:", message, filename, lineno);
    dropWorker(`Worker error: ${message}`);
  };
  return worker;
}

function onReply(reply: CryptoWorkerReply): void {
  hasAnswered = true;
  const caller = waiting.get(reply.id);
  waiting.delete(reply.id);
  watchSilence();
  if ("error" in reply) caller?.reject(new Error(reply.error || "worker operation failed"));
  else caller?.resolve(reply.result);
}

function watchSilence(): void {
  clearTimeout(silence);
  if (waiting.size) silence = setTimeout(() => dropWorker("Worker error: no answer"), SILENCE_MS);
}

function dropWorker(reason: string): void {
  worker?.terminate();
  worker = undefined;
  if (!hasAnswered) available = false;
  const callers = [...waiting.values()];
  waiting.clear();
  watchSilence();
  for (const { reject } of callers) reject(new Error(reason));
}

/** Whether work goes to the worker at all. */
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
    getCryptoWorker().postMessage({ ...job, id }, job.type === "decryptFile" ? [job.data] : []);
    waiting.set(id, { resolve, reject });
    if (waiting.size === 1) watchSilence();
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
  return (await runCryptoJob(await make())) as CryptoJobResults[T];
}
