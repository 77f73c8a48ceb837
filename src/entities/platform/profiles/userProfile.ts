import { PROFILES_KEY, takeWithinQuota } from "#shared/lib/storage/storageQuota";

/** The profile of a person. Texts are empty when unknown. */
export interface UserProfile {
  address: string;
  name: string;
  image: string;
  about: string;
  site: string;
  language: string;
  reputation?: number;
  /** When it was last loaded, in ms. */
  cachedAt?: number;
  /** No two proxies have agreed on the name and keys yet. */
  unconfirmed?: boolean;
}

export const PROFILE_TTL_MS = 7 * 24 * 3_600_000;

export const isEmptyProfile = (profile?: { name?: string } | null): boolean => !profile?.name?.trim();

/** A time far in the future counts as stale, too: the device's clock was wrong when the profile was loaded. */
export const isStaleProfile = ({ cachedAt = 0 }: UserProfile): boolean =>
  Math.abs(Date.now() - cachedAt) > PROFILE_TTL_MS;

type LoadedProfile = Partial<Omit<UserProfile, "cachedAt">>;

/** Takes over the texts of the loaded profile. Where one is empty, the known text stays. */
export function mergeProfile(address: string, known: UserProfile | undefined, loaded: LoadedProfile): UserProfile {
  const newer = (field: "name" | "image" | "about" | "site" | "language") =>
    loaded[field]?.trim() ? loaded[field] : (known?.[field] ?? "");
  return {
    address: known?.address ?? address,
    name: newer("name"),
    image: newer("image"),
    about: newer("about"),
    site: newer("site"),
    language: newer("language"),
    reputation: loaded.reputation ?? known?.reputation,
    unconfirmed: loaded.unconfirmed,
    cachedAt: Date.now(),
  };
}

export function readStoredProfiles(): Map<string, UserProfile> {
  try {
    const stored = JSON.parse(localStorage.getItem(PROFILES_KEY) ?? "{}") as Record<string, UserProfile>;
    for (const profile of Object.values(stored)) if (profile.unconfirmed) profile.cachedAt = 0; // to be loaded again
    return new Map(Object.entries(stored).filter(([, profile]) => !isEmptyProfile(profile)));
  } catch {
    return new Map();
  }
}

/** Stores the most recent profiles, as many as the quota allows. */
export function storeProfiles(profiles: Map<string, UserProfile>): void {
  const newest = [...profiles].sort(([, a], [, b]) => (b.cachedAt ?? 0) - (a.cachedAt ?? 0));
  const entries = newest.map(([address, profile]) => `${JSON.stringify(address)}:${JSON.stringify(profile)}`);
  const stored = takeWithinQuota(entries, ({ length }) => length);
  try {
    localStorage.setItem(PROFILES_KEY, `{${stored.join(",")}}`);
  } catch {
    // storage is full: names are loaded again after a reload
  }
}

export const forgetStoredProfiles = (): void => localStorage.removeItem(PROFILES_KEY);
