import { storeCommonRecord } from "#shared/lib/commonRecords";

/** Where each video was left, in the browser's storage. */
export const VIDEO_POSITIONS_KEY = "kavro-video-positions";
const MAX = 50;
/** So near to its start or end, a video begins anew. */
const MARGIN_S = 5;

interface Position {
  /** Seconds. */
  pos: number;
  /** When it was stored, in ms. */
  at: number;
}

let positions: Record<string, Position> | undefined;

export const loadVideoPositions = (): Record<string, Position> => (positions ??= readStored());

function readStored(): Record<string, Position> {
  try {
    return JSON.parse(localStorage.getItem(VIDEO_POSITIONS_KEY) ?? "null") ?? {};
  } catch {
    return {};
  }
}

export function saveVideoPosition(key: string, pos: number, duration: number): void {
  const others = Object.entries(loadVideoPositions()).filter(([other]) => other !== key);
  const isUnderWay = pos >= MARGIN_S && !(pos > duration - MARGIN_S);
  const all = isUnderWay ? [...others, [key, { pos, at: Date.now() }] as const] : others;
  positions = Object.fromEntries(all.toSorted(([, a], [, b]) => b.at - a.at).slice(0, MAX));
  try {
    storeCommonRecord(VIDEO_POSITIONS_KEY, JSON.stringify(positions));
  } catch {
    // the storage is full or closed: it is known until the page goes
  }
}
