import { signedInAddress } from "#entities/platform/instance";
import { storeIfSpace } from "#shared/lib/storage/storageQuota";

const MAX = 50;
/** So near to its start or end, a video begins anew. */
const MARGIN_S = 5;

interface Position {
  /** Seconds. */
  pos: number;
  /** When it was stored, in ms. */
  at: number;
}

/** Where the reader has left each video. A player that closes because another account is chosen still writes to its own's. */
export function videoPositions() {
  const name = `kavro-video-positions:${signedInAddress()}`;

  function load(): Record<string, Position> {
    try {
      return JSON.parse(localStorage.getItem(name) ?? "null") ?? {};
    } catch {
      return {};
    }
  }

  function save(key: string, pos: number, duration: number): void {
    const others = Object.entries(load()).filter(([other]) => other !== key);
    const isUnderWay = pos >= MARGIN_S && !(pos > duration - MARGIN_S);
    const all = isUnderWay ? [...others, [key, { pos, at: Date.now() }] as const] : others;
    const newest = all.toSorted(([, a], [, b]) => b.at - a.at).slice(0, MAX);
    storeIfSpace(name, JSON.stringify(Object.fromEntries(newest)));
  }

  return { load, save };
}
