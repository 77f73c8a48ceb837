const base64Size = (bytes: number) => 4 * Math.ceil(bytes / 3);

/** The recipient's name, the nonce and other fields of an entry. */
const ENTRY_BYTES = 200;
const BLOCK_BYTES = 16;

/** The maximum size in an event of a text with so many bytes. */
export function encryptedSize(bytes: number, isGroup: boolean): number {
  if (isGroup) return 2 * (bytes + BLOCK_BYTES); // hex
  return base64Size(base64Size(bytes + BLOCK_BYTES) + ENTRY_BYTES);
}
