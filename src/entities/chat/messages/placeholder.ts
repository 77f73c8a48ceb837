/** What stands in a message or preview for a body that could not be decrypted; earlier versions wrote other texts. */
const UNDECRYPTABLE_TEXTS = new Set([
  "[encrypted]",
  "m.bad.encrypted",
  "Unable to decrypt",
  "** Unable to decrypt **",
  "Waiting for encryption keys",
]);

export const isEncryptedPlaceholder = (text?: string | null): boolean =>
  !!text && (UNDECRYPTABLE_TEXTS.has(text) || text.startsWith("** Unable to decrypt"));
