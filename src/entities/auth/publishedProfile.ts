/** A new profile record replaces the account's old one on the chain. This is what must not get lost with the old one. */
import type { RawProfile } from "#entities/platform/legacy";

/** Addresses for payments, and who brought the user. */
export const carriedOver = (profile: RawProfile | undefined) => ({
  addresses: parseAddresses(profile?.b),
  ref: profile?.r || null,
});

function parseAddresses(text: string | undefined): unknown[] {
  try {
    const list: unknown = JSON.parse(text || "[]");
    return Array.isArray(list) ? list : [];
  } catch {
    return [];
  }
}
