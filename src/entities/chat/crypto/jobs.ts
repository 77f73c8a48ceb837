/** The expensive jobs of encryption. They run in a worker, or on the page if there is none. */
import { decryptBytes } from "./fileCipher";
import { computeSharedSecrets, type SharedSecretsRequest } from "./sharedSecrets";

export type CryptoJob =
  | ({ type: "computeKeys" } & SharedSecretsRequest)
  /** `secret` is the key text. */
  | { type: "decryptFile"; data: ArrayBuffer; secret: string };

export interface CryptoJobResults {
  computeKeys: Record<string, Uint8Array>;
  decryptFile: ArrayBuffer;
}

export type CryptoJobOf<T extends keyof CryptoJobResults> = Extract<CryptoJob, { type: T }>;

export async function runCryptoJob(job: CryptoJob): Promise<CryptoJobResults[keyof CryptoJobResults]> {
  return job.type === "computeKeys" ? await computeSharedSecrets(job) : await decryptBytes(job.data, job.secret);
}
