/** The user's limit for the media cache, in MB. */
export const MEDIA_CACHE_LIMIT_KEY = "merelin-media-cache-limit-mb";
export const MEDIA_CACHE_MIN_MB = 100;
export const MEDIA_CACHE_MAX_MB = 2000;
const DEFAULT_MB = 500;

const clamp = (mb: number) => Math.min(Math.max(mb, MEDIA_CACHE_MIN_MB), MEDIA_CACHE_MAX_MB);

export function getMediaCacheLimitMb(): number {
  try {
    const stored = Number.parseInt(localStorage.getItem(MEDIA_CACHE_LIMIT_KEY) ?? "", 10);
    return Number.isNaN(stored) ? DEFAULT_MB : clamp(stored);
  } catch {
    return DEFAULT_MB; // storage is blocked
  }
}

export function storeMediaCacheLimitMb(mb: number): void {
  try {
    localStorage.setItem(MEDIA_CACHE_LIMIT_KEY, String(clamp(Math.round(mb))));
  } catch {
    // storage is blocked
  }
}
