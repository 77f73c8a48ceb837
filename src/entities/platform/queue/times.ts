/** Points in time, which are stored as ISO texts. */
export type Time = Date | null;

export const SECOND = 1000;
export const MINUTE = 60 * SECOND;
export const HOUR = 60 * MINUTE;
export const DAY = 24 * HOUR;
/** The nodes are asked what became of something signed. */
export const ASK_EVERY = 65 * SECOND;

export const inFuture = (ms: number): Date => new Date(Date.now() + ms);
/** One that lies further ahead than it was ever set comes from a clock that was set back since. */
export function isAhead(time: Time | undefined, longest = Infinity): boolean {
  const ms = time ? time.getTime() - Date.now() : 0;
  return ms > 0 && ms <= longest;
}
/** Whether less than `ms` lie between then and now. A time ahead comes from a clock that was set back since. */
export const isWithin = (time: Time | undefined, ms: number): boolean =>
  Boolean(time && Math.abs(Date.now() - time.getTime()) < ms);

export const readTime = (text: string | Date | null | undefined): Time => (text ? new Date(text) : null);
