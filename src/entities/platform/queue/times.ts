/** Points in time, which are stored as ISO texts. */
export type Time = Date | null;

export const SECOND = 1000;
export const MINUTE = 60 * SECOND;
export const HOUR = 60 * MINUTE;
export const DAY = 24 * HOUR;
/** How often a signed transaction is looked up. */
export const LOOKUP_INTERVAL_MS = 65 * SECOND;

export const inFuture = (ms: number): Date => new Date(Date.now() + ms);
/** A time that is more than `maxMs` ahead counts as past: it was set before the device's clock was put back. */
export function isFuture(time: Time | undefined, maxMs = Infinity): boolean {
  const ms = time ? time.getTime() - Date.now() : 0;
  return ms > 0 && ms <= maxMs;
}
/** Whether the time is less than `ms` ago. It may also be ahead, since the device's clock may have been put back. */
export const isWithin = (time: Time | undefined, ms: number): boolean =>
  Boolean(time && Math.abs(Date.now() - time.getTime()) < ms);

export const readTime = (text: string | Date | null | undefined): Time => (text ? new Date(text) : null);
