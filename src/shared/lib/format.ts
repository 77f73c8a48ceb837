/** Times, dates and found words as the views show them. */
import { isSupportedLocale, translate, type TextKey } from "#shared/i18n/index";

export { isSupportedLocale };

/** The text of a key in the given language; without a known one in the language in use. */
export const localeText = (key: TextKey, locale?: string): string => translate(key, {}, locale);

/** Made once, since that takes longer than drawing a message. */
const clock = new Intl.DateTimeFormat([], { hour: "2-digit", minute: "2-digit" });

/** Hours and minutes as the device writes them. */
export const formatTime = (date: Date | number) => clock.format(date);

export const isSameDay = (a: Date | number, b: Date | number) =>
  new Date(a).setHours(0, 0, 0, 0) === new Date(b).setHours(0, 0, 0, 0);

/** "Today", "Yesterday" or a short date, with the year when it is another one. */
export function formatDateLabel(date: Date | number, locale?: string): string {
  const day = new Date(date);
  const now = new Date();
  if (isSameDay(day, now)) return localeText("date.today", locale);
  if (isSameDay(day, new Date(now.getFullYear(), now.getMonth(), now.getDate() - 1)))
    return localeText("date.yesterday", locale);
  return day.toLocaleDateString(isSupportedLocale(locale) ? locale : [], {
    day: "numeric",
    month: "short",
    year: day.getFullYear() === now.getFullYear() ? undefined : "numeric",
  });
}

/** Minutes and seconds: 65 gives "1:05". */
export function formatDuration(seconds: number): string {
  return `${Math.floor(seconds / 60)}:${String(Math.floor(seconds % 60)).padStart(2, "0")}`;
}

/** The same with hours where there are any: 3725 gives "1:02:05". */
export function formatLength(seconds: number): string {
  const hours = Math.floor(seconds / 3600);
  return hours ? `${hours}:${formatDuration(seconds % 3600).padStart(5, "0")}` : formatDuration(seconds);
}

const UNITS = ["B", "KB", "MB", "GB"];

/** "1.5 KB" */
export function formatSize(bytes: number): string {
  const unit = bytes > 0 ? Math.min(Math.floor(Math.log2(bytes) / 10), UNITS.length - 1) : 0;
  return `${unit ? (bytes / 1024 ** unit).toFixed(1) : bytes} ${UNITS[unit]}`;
}

export interface HighlightSegment {
  text: string;
  highlight: boolean;
}

/** Cuts a text into found and other pieces, whatever the case of the letters. */
export function highlightSegments(text: string, query: string): HighlightSegment[] {
  const wanted = new RegExp(`(${query.replace(/[.*+?^${}()|[\]\\]/g, "\\$&")})`, "giu");
  const pieces = query ? text.split(wanted) : [text];
  return pieces.map((piece, i) => ({ text: piece, highlight: i % 2 > 0 })).filter((piece) => piece.text);
}
