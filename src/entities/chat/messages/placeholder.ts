/** Texts stored in messages and previews that could not be decrypted. All but the first come from earlier versions. */
const UNDECRYPTABLE_TEXTS = new Set([
  "[encrypted]",
  "m.bad.encrypted",
  "Unable to decrypt",
  "** Unable to decrypt **",
  "Waiting for encryption keys",
]);

export const isEncryptedPlaceholder = (text?: string | null): boolean =>
  !!text && (UNDECRYPTABLE_TEXTS.has(text) || text.startsWith("** Unable to decrypt"));
