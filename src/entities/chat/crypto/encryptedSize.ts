const base64Size = (bytes: number) => 4 * Math.ceil(bytes / 3);

/** Beside the text, the entry for the other person holds a name, a nonce and a checksum. */
const ENTRY_BYTES = 200;
const BLOCK_BYTES = 16;

/** How many bytes a text of that many bytes takes in an event, at most; known before it is encrypted. */
export function encryptedSize(bytes: number, isGroup: boolean): number {
  if (isGroup) return 2 * (bytes + BLOCK_BYTES); // hex
  return base64Size(base64Size(bytes + BLOCK_BYTES) + ENTRY_BYTES);
}
