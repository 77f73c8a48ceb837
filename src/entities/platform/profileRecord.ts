import { legacy, type RawProfile, type UserInfo } from "./legacy";
import type { Verified } from "#entities/platform/node/quorum";

export interface ProfileTexts {
  name?: string;
  language?: string;
  about?: string;
  site?: string;
  image?: string;
}

/**
 * The text as the user typed it. Records have "&lt;3" for "<3", which the messenger doesn't need, since it never shows
 * texts as HTML.
 */
export const typedText = (cleaned: string): string => cleaned.replaceAll("&lt;", "<").replaceAll("&gt;", ">");

export const textsOf = ({ n, l, a = "", s = "", i }: RawProfile): ProfileTexts => ({
  name: n,
  language: l,
  about: typedText(a),
  site: typedText(s),
  image: i,
});

/** Only the texts of a profile. Missing ones are empty. */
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
 * Creates the chain record of a profile. It replaces the `published` one, so payment addresses and the referrer are
 * copied from there.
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
