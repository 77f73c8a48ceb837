/** The heavy part of encryption, the same in the worker and on the page. */
import { randomBytes } from "@noble/hashes/utils.js";
import { base64 } from "@scure/base";
import { decryptBytes } from "./fileCipher";
import { pairCipher, type PairKeyRequest } from "./pairKeys";
import type { SealedText } from "./types";

const NONCE_BYTES = 32;

export type CryptoJob =
  | ({ type: "encrypt"; text: string } & PairKeyRequest)
  | ({ type: "decrypt"; encData: SealedText } & PairKeyRequest)
  /** `secret` is the key text. */
  | { type: "decryptFile"; data: ArrayBuffer; secret: string };

export interface CryptoJobResults {
  encrypt: SealedText;
  decrypt: string;
  decryptFile: ArrayBuffer;
}

export type CryptoJobOf<T extends keyof CryptoJobResults> = Extract<CryptoJob, { type: T }>;

export async function runCryptoJob(job: CryptoJob): Promise<CryptoJobResults[keyof CryptoJobResults]> {
  switch (job.type) {
    case "encrypt": {
      // The nonce enters no computation, but readers count its bytes.
      const sealed = pairCipher(job).seal(new TextEncoder().encode(job.text), NONCE_BYTES);
      return { encrypted: base64.encode(sealed), nonce: base64.encode(randomBytes(NONCE_BYTES)) };
    }
    case "decrypt": {
      const { encrypted, nonce } = job.encData;
      const text = pairCipher(job).open(base64.decode(encrypted), base64.decode(nonce).length);
      return new TextDecoder().decode(text);
    }
    case "decryptFile":
      return await decryptBytes(job.data, job.secret);
  }
}
