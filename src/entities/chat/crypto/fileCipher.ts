/**
 * AES-256-CBC (NIST SP 800-38A) for files and the texts of groups, without authentication: a changed file may be
 * decrypted without an error. PBKDF2 (RFC 8018) derives the key from a key text: random numbers joined by commas.
 */
import { settings } from "#shared/config/settings";

export function getSubtleCrypto(): SubtleCrypto {
  const subtle = globalThis.crypto?.subtle as SubtleCrypto | undefined; // missing on pages without HTTPS
  if (subtle) return subtle;
  throw new Error(
    "crypto.subtle is unavailable (requires HTTPS or localhost). Serve the app over HTTPS to enable encryption.",
  );
}

/**
 * The length of a key text: 24 numbers, or 8 when it is encrypted for more than `limit` recipients, since an event
 * could not hold all the copies. Eight have as many bits as the derived key.
 */
export const numbersInKey = (recipients: number, limit: number): number => (recipients > limit ? 8 : 24);

/** Returns a key text. */
export const randomKey = (numbers: number) => crypto.getRandomValues(new Uint32Array(numbers)).join(",");

export async function deriveFileKey(keyText: string): Promise<CryptoKey> {
  const subtle = getSubtleCrypto();
  const encoder = new TextEncoder();
  const source = await subtle.importKey("raw", encoder.encode(keyText), "PBKDF2", false, ["deriveKey"]);
  const salt = encoder.encode(settings.fileCipherSalt);
  const derivation = { name: "PBKDF2", hash: "SHA-256", iterations: 10_000, salt };
  return await subtle.deriveKey(derivation, source, { name: "AES-CBC", length: 256 }, false, ["encrypt", "decrypt"]);
}

/**
 * The initialisation vector is fixed, since existing clients require it. Don't copy this: a vector must be random for
 * each message. Files have a key each. But a group's key serves many texts, and those with the same beginning have the
 * same first blocks.
 */
const cipher = () => ({ name: "AES-CBC", iv: Uint8Array.from(settings.fileCipherIv) });

/** `key` is a key text, or the key that `deriveFileKey` has derived from it. */
export async function encryptBytes(data: BufferSource, key: string | CryptoKey): Promise<ArrayBuffer> {
  return await getSubtleCrypto().encrypt(cipher(), typeof key === "string" ? await deriveFileKey(key) : key, data);
}

export async function decryptBytes(data: BufferSource, key: string | CryptoKey): Promise<ArrayBuffer> {
  return await getSubtleCrypto().decrypt(cipher(), typeof key === "string" ? await deriveFileKey(key) : key, data);
}

export async function encryptFile(file: Blob, keyText: string): Promise<File> {
  const data = await encryptBytes(await file.arrayBuffer(), keyText);
  return new File([data], "encrypted", { type: "application/octet-stream" });
}

/** The type of a decrypted file: `type` if given, else the part of `fileType` after "encrypted/". */
export function decryptedFileType(fileType: string, type?: string): string {
  const [, original] = /^encrypted\/(.+)/.exec(fileType) ?? [];
  return type || original || "application/octet-stream";
}
