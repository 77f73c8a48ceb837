import { settings } from "#shared/config/settings";
import type { TextKey, TextParameters } from "#shared/i18n/index";

export const NAME_LENGTH = 20;
/** Kept for the platform's own voice. */
const RESERVED_NAME_WORDS = ["halvora", "merelin"];

/** Why a name cannot be taken; nothing when it can, and for an empty one. Only newcomers, no `owner`s yet, need plain letters. */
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
