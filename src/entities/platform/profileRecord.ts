import { legacy, type UserInfo } from "./legacy";

/** An account's profile as it goes to the chain. A new record replaces the whole old one. */
export interface ProfileFields {
  name?: string;
  language?: string;
  about?: string;
  site?: string;
  image?: string;
  addresses?: unknown;
  ref?: string | null;
  keys?: string[] | null;
}

/** As it was typed. The record has "&lt;3" for "<3", and the messenger shows texts as text, never as markup. */
export const typedText = (cleaned: string): string => cleaned.replaceAll("&lt;", "<").replaceAll("&gt;", ">");

export function profileRecord(fields: ProfileFields): UserInfo {
  const clean = (text = "") => (legacy.superXSS ? legacy.superXSS(text) : text);
  const record = new legacy.UserInfo!();
  record.name.set(clean(fields.name));
  record.language.set(clean(fields.language));
  record.about.set(clean(fields.about));
  record.site.set(clean(fields.site));
  record.image.set(clean(fields.image));
  record.addresses.set(fields.addresses ?? []);
  record.ref.set(fields.ref ?? null);
  record.keys.set(fields.keys ?? null);
  return record;
}
