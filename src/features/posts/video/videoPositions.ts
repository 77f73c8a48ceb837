import { signedInAddress } from "#entities/platform/legacyApp";
import { storeIfSpace } from "#shared/lib/storage/storageQuota";

const MAX_VIDEOS = 50;
/** This close to the start or end, the position is not saved. */
const MARGIN_S = 5;

interface Position {
  /** Seconds. */
  pos: number;
  /** When it was stored, in milliseconds. */
  at: number;
}

/**
 * Stored positions of videos. The account is read only once: after a switch to another account, the player still stores its
 * last position for the previous one.
 */
export function videoPositions() {
  const storageKey = `kavro-video-positions:${signedInAddress()}`;

  function load(): Record<string, Position> {
    try {
      return JSON.parse(localStorage.getItem(storageKey) ?? "null") ?? {};
    } catch {
      return {};
    }
  }

  function save(key: string, pos: number, duration: number): void {
    const others = Object.entries(load()).filter(([other]) => other !== key);
    const isInside = pos >= MARGIN_S && !(pos > duration - MARGIN_S);
    const all = isInside ? [...others, [key, { pos, at: Date.now() }] as const] : others;
    const newest = all.toSorted(([, a], [, b]) => b.at - a.at).slice(0, MAX_VIDEOS);
    storeIfSpace(storageKey, JSON.stringify(Object.fromEntries(newest)));
  }

  return { load, save };
}
