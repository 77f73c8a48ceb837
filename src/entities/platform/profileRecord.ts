import { legacy, type RawProfile, type UserInfo } from "./legacy";
import type { Verified } from "#entities/platform/node/quorum";

export interface ProfileTexts {
  name?: string;
  language?: string;
  about?: string;
  site?: string;
  image?: string;
}

/** As it was typed. The record has "&lt;3" for "<3", and the messenger shows texts as text, never as markup. */
export const typedText = (cleaned: string): string => cleaned.replaceAll("&lt;", "<").replaceAll("&gt;", ">");

export const textsOf = ({ n, l, a = "", s = "", i }: RawProfile): ProfileTexts => ({
  name: n,
  language: l,
  about: typedText(a),
  site: typedText(s),
  image: i,
});

/** Every text of a profile, and nothing else of it; empty where it has none. */
export const allTexts = ({ name = "", about = "", image = "", site = "", language = "" }: ProfileTexts) => ({
  name,
  about,
  image,
  site,
  language,
});

function parseAddresses(text: string | undefined): object[] {
  try {
    const list: unknown = JSON.parse(text || "[]");
    return Array.isArray(list) ? list : [];
  } catch {
    return [];
  }
}

/**
 * An account's profile as it goes to the chain. It replaces the `published` one there: the addresses for payments, and who
 * brought the user, are signed once more.
 */
export function profileRecord(texts: ProfileTexts, keys: string[], published: Verified<RawProfile> | null): UserInfo {
  const clean = (text = "") => (legacy.superXSS ? legacy.superXSS(text) : text);
  const record = new legacy.UserInfo!();
  record.name.set(clean(texts.name));
  record.language.set(clean(texts.language));
  record.about.set(clean(texts.about));
  record.site.set(clean(texts.site));
  record.image.set(clean(texts.image));
  record.addresses.set(parseAddresses(published?.b));
  record.ref.set(published?.r || null);
  record.keys.set(keys);
  return record;
}
