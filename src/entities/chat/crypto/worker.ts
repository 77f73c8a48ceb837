import "./workerSettings";
import { runCryptoJob, type CryptoJob } from "./jobs";

export type CryptoWorkerRequest = CryptoJob & { id: number };
export type CryptoWorkerReply = { id: number; result: unknown } | { id: number; error: string };

const reply = (message: CryptoWorkerReply, transfer: Transferable[] = []) => postMessage(message, { transfer });

addEventListener("message", async ({ data }: MessageEvent<CryptoWorkerRequest>) => {
  try {
    const result = await runCryptoJob(data);
    reply({ id: data.id, result }, result instanceof ArrayBuffer ? [result] : []);
  } catch (error) {
    const text = error instanceof Error ? error.message || error.name : String(error);
    reply({ id: data.id, error: text });
  }
});
