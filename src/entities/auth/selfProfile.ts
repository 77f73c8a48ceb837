import type { ProfileTexts } from "#entities/platform/profileRecord";

export type { ProfileTexts };

/** The own profile as this device last saw it, so that a fresh edit is not undone by a node that lags behind. */
export interface SelfProfile {
  address: string;
  name: string;
  about: string;
  image: string;
  site: string;
  language: string;
  /** 0 when never edited here. */
  localEditedAt: number;
  /** 0 when never loaded from the chain. */
  syncedAt: number;
}

const PREFIX = "kavro-chat-self-profile:";
const TEXTS = ["name", "about", "image", "site", "language"] as const;
const LOCAL_EDIT_WINS_MS = 7 * 24 * 60 * 60 * 1000;

export function readSelfProfile(address: string): SelfProfile | null {
  if (!address) return null;
  let stored: Record<string, unknown> | null;
  try {
    stored = JSON.parse(localStorage.getItem(PREFIX + address) ?? "null");
  } catch {
    return null;
  }
  const text = (value: unknown) => (typeof value === "string" ? value : "");
  if (typeof stored !== "object" || stored?.address !== address) return null;
  if (!text(stored.name).trim()) return null; // earlier versions kept profiles that had not come yet
  const time = (value: unknown) => (Number.isFinite(value) ? (value as number) : 0);
  return {
    address,
    name: text(stored.name),
    about: text(stored.about),
    image: text(stored.image),
    site: text(stored.site),
    language: text(stored.language),
    localEditedAt: time(stored.localEditedAt),
    syncedAt: time(stored.syncedAt),
  };
}

export function writeSelfProfile(profile: SelfProfile): void {
  if (!profile.address || !profile.name.trim()) return;
  try {
    localStorage.setItem(PREFIX + profile.address, JSON.stringify(profile));
  } catch (error) {
    console.warn("[profile] own profile not kept:", error);
  }
}

/** The server's profile; what was edited or emptied here in the last seven days wins, and gaps are filled from the cache. */
export function mergeSelfProfile<T extends ProfileTexts>(cached: SelfProfile | null, server: T, now = Date.now()): T {
  if (!cached) return server;
  const recentEdit = cached.localEditedAt > 0 && now - cached.localEditedAt < LOCAL_EDIT_WINS_MS;
  const merged = { ...server };
  for (const field of TEXTS) {
    const fresh = server[field] ?? "";
    merged[field] = recentEdit || !fresh ? cached[field] : fresh;
  }
  return merged;
}
