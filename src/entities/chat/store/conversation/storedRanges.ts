/**
 * Tells which messages of a room are stored without a gap between them. The sync brings only the last few events of each room, so
 * the stored history can look like this:
 *
 *   ░░ gap ░░ ██ messages ██ ░░ gap ░░ ██ messages ██▶ new events
 *            │             │
 *          after          upTo
 */
import type { HistoryGap } from "#entities/chat/db/index";
import type { ChatDbKit } from "#entities/chat/kit/index";

/** The gaps after the time up to which the room was cleared, the newest first. A room that was never loaded is one gap. */
export async function gapsOf(kit: ChatDbKit, roomId: string): Promise<HistoryGap[]> {
  const gaps = (await kit.history.getGaps(roomId)) ?? [{ after: 0, before: Infinity }];
  const clearedAt = kit.eventWriter.getClearedAtTs(roomId) ?? 0;
  return gaps.filter(({ before }) => before > clearedAt);
}

/** Also true for a time within the gap: messages stored there belong to the range that follows. */
export const isGapBefore = (gap: HistoryGap, time: number) => gap.after < time;

/** Adds a gap between a time and the newest event of the room. */
export const withGap = (gaps: HistoryGap[], after: number, believedAfter?: number): HistoryGap[] =>
  gaps.some((gap) => !gap.token && gap.after <= after)
    ? gaps
    : [{ after, before: Infinity, believedAfter }, ...gaps.filter((gap) => gap.after < after)];

export interface ContiguousRange {
  /** Exclusive. */
  after: number;
  /** Inclusive; Infinity if new events follow without a gap. */
  upTo: number;
  /** Older messages are still at the server. */
  hasGapBefore: boolean;
  /** Where the gap before the range begins. */
  gapAfter?: number;
  /** The newest gap of the room. */
  newestGap?: HistoryGap;
}

/**
 * The longest time range without a gap around `time`, by default around the newest message. With `maySpanGaps`, it
 * extends over gaps in which hardly any message is missing (see `HistoryGap.believedAfter`).
 */
export async function rangeAround(
  kit: ChatDbKit,
  roomId: string,
  time = Infinity,
  maySpanGaps = false,
): Promise<ContiguousRange> {
  const gaps = await gapsOf(kit, roomId);
  // a gap's newer end is unknown until its first page is loaded; `believedAfter` stands in for it
  const bounds = gaps.filter(({ token, believedAfter }) => token || believedAfter);
  const isSpanned = ({ believedAfter = Infinity, token }: HistoryGap) =>
    (maySpanGaps || !token) && believedAfter < time;
  const older = bounds.find((gap) => isGapBefore(gap, time));
  const newer = bounds.findLast((gap) => !isGapBefore(gap, time) && !isSpanned(gap));
  const olderEnd = older && Math.min(older.before - 1, isSpanned(older) ? older.believedAfter! : Infinity);
  return {
    after: Math.max(kit.eventWriter.getClearedAtTs(roomId) ?? 0, olderEnd ?? 0),
    upTo: newer?.after ?? Infinity,
    hasGapBefore: !!older || gaps.length > bounds.length,
    gapAfter: older?.after,
    newestGap: gaps[0],
  };
}

/** Also true as long as the room was not checked for gaps: they are not recorded before. */
export const hasGapBetween = async (kit: ChatDbKit, roomId: string, after: number, before: number) =>
  !kit.eventWriter.gaplessRooms.has(roomId) ||
  (await gapsOf(kit, roomId)).some((gap) => gap.after < before && gap.before > after);
