const base64Size = (bytes: number) => 4 * Math.ceil(bytes / 3);

/** The size of an `EncryptedEntry` without the text, and of the recipient's name. */
const ENTRY_BYTES = 200;
const BLOCK_BYTES = 16;

/** The maximum size that a text of `bytes` has once it is encrypted. */
export function encryptedSize(bytes: number, isGroup: boolean): number {
  if (isGroup) return 2 * (bytes + BLOCK_BYTES); // hex
  return base64Size(base64Size(bytes + BLOCK_BYTES) + ENTRY_BYTES);
}
