import { settings } from "#shared/config/settings";
import type { TextKey, TextParameters } from "#shared/i18n/index";

export const NAME_LENGTH = 20;
/** Only the platform's own accounts may have these in their names. */
const RESERVED_NAME_WORDS = ["halvora", "merelin"];

/** Returns the error for an invalid name, or null. New accounts, which have no `owner` address yet, need plain letters. */
export function validateProfileName(
  name: string,
  owner?: string | null,
): [key: TextKey, parameters?: TextParameters] | null {
  if (name.length > NAME_LENGTH) return ["register.nameTooLong", { max: NAME_LENGTH }];
  if (!owner && /[^\w.]/.test(name)) return ["register.nameInvalidChars"];
  if (owner && settings.reservedNameAddresses.includes(owner)) return null;
  const letters = name.toLowerCase().replace(/[^a-z]/g, "");
  const word = RESERVED_NAME_WORDS.find((reserved) => letters.includes(reserved));
  return word ? ["register.nameReserved", { name: word }] : null;
}
