/** Lists of the gaps in a room's history, the newest first. The messages in a gap are only on the home server. */

/** A gap between two times. The fields are stored under these names. */
export interface HistoryGap {
  after: number;
  before: number;
  /** Pagination token for loading backwards from the end of the gap. Without it, loading begins at the room's newest event. */
  token?: string;
  /** Pagination token for loading forwards from the start of the gap, behind messages that the user has jumped to. */
  next?: string;
  /**
   * Messages that are stored within the gap, after this time, are shown even before the gap is filled, since hardly any can be
   * missing between them. Either an older version stored them without recording every gap, or the newest are the user's own.
   * Own messages are stored when they are sent, so they don't prove that no earlier message of others is missing.
   */
  believedAfter?: number;
}

/** The key in the table `syncState`. It is stored on devices, and older than the name "gap". */
export const gapsKey = (roomId: string) => `holes:${roomId}`;

/** The gaps of a room that was never loaded. */
export const WHOLE_HISTORY: HistoryGap[] = [{ after: 0, before: Infinity }];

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
}

/**
 * The longest time range without a gap around `time`, after the clearing of the history. With `maySpanGaps`, it extends over gaps in
 * which hardly any message is missing (see `HistoryGap.believedAfter`).
 */
export function rangeAround(gaps: HistoryGap[], clearedAt: number, time: number, maySpanGaps = false): ContiguousRange {
  // a gap's newer end is unknown until its first page is loaded; `believedAfter` stands in for it
  const bounds = gaps.filter(({ token, believedAfter }) => token || believedAfter);
  const isSpanned = ({ believedAfter = Infinity, token }: HistoryGap) =>
    (maySpanGaps || !token) && believedAfter < time;
  const older = bounds.find((gap) => isGapBefore(gap, time));
  const newer = bounds.findLast((gap) => !isGapBefore(gap, time) && !isSpanned(gap));
  const olderEnd = older && Math.min(older.before - 1, isSpanned(older) ? older.believedAfter! : Infinity);
  return {
    after: Math.max(clearedAt, olderEnd ?? 0),
    upTo: newer?.after ?? Infinity,
    hasGapBefore: !!older || gaps.length > bounds.length,
    gapAfter: older?.after,
  };
}

/** The times of loaded messages, and the pagination tokens that lead on from them. Without one, there are no more. */
export interface LoadedRange {
  oldest: number;
  newest: number;
  olderToken?: string;
  newerToken?: string;
}

const isSameGap = (one: HistoryGap, other?: HistoryGap) => one.after === other?.after && one.before === other.before;

/** The gaps that remain. If the loaded messages lie in the middle of a gap, it becomes two. `filled` is the gap that they are a page of. */
export const withoutLoaded = (
  gaps: HistoryGap[],
  { oldest, newest, olderToken, newerToken }: LoadedRange,
  filled?: HistoryGap,
): HistoryGap[] =>
  gaps.flatMap((gap) => {
    // the filled gap always shrinks, even if all its messages have the same time
    if (!isSameGap(gap, filled) && (gap.before <= oldest || gap.after >= newest)) return [gap];
    const rest: HistoryGap[] = [];
    if (newerToken && newest <= gap.before) rest.push({ ...gap, after: newest, next: newerToken });
    if (olderToken && gap.after <= oldest) rest.push({ ...gap, before: oldest, token: olderToken });
    return rest;
  });

/** A page of history: the times of its events, and the pagination token of the next one, if there is any. */
export interface HistoryPage {
  times: readonly number[];
  end?: string;
  /** It was loaded from the older end of the gap. */
  forwards: boolean;
}

/** The gaps that remain once a page of `gap` is stored. */
export function withoutPage(gaps: HistoryGap[], gap: HistoryGap, { times, end, forwards }: HistoryPage): HistoryGap[] {
  if (forwards) {
    const newest = end ? Math.max(...times) : Infinity;
    return withoutLoaded(gaps, { oldest: gap.after, newest, newerToken: end }, gap);
  }
  // gaps that were found since the request come first, and are not part of the page
  const index = gaps.findIndex((other) => isSameGap(other, gap));
  const newerGaps = index < 0 ? gaps.length : index;
  const oldest = end ? Math.min(...times) : -Infinity;
  const loaded = { oldest, newest: gap.before, olderToken: end };
  return [...gaps.slice(0, newerGaps), ...withoutLoaded(gaps.slice(newerGaps), loaded, gap)];
}

/** The server no longer accepts a pagination token of this gap: it is loaded from its other end, or from the newest event. */
export const withoutToken = (gaps: HistoryGap[], gap: HistoryGap, forwards: boolean): HistoryGap[] => {
  if (!gaps.some((other) => other.before === gap.before)) return gaps; // another tab has changed this gap meanwhile
  const { after, believedAfter } = gap;
  const replacement = forwards ? { ...gap, next: undefined } : { after, before: Infinity, believedAfter };
  return gaps.flatMap((other) => {
    if (other.before === gap.before) return [replacement];
    return other.before > gap.before && !forwards ? [] : [other];
  });
};
