/** Formats times, dates, durations and sizes, and splits texts for the highlighting of search matches. */
import { isSupportedLocale, translate, type TextKey } from "#shared/i18n/index";
import { currentLocale, languageOf } from "#shared/i18n/language";

export { isSupportedLocale };

/** The text of a key in the given language, or in the current one if that language is unknown. */
export const localeText = (key: TextKey, locale?: string): string => translate(key, {}, locale);

/** Created once, since that takes longer than rendering a message. In UTC, since the device's time zone can change later. */
const clock = new Intl.DateTimeFormat([], { hour: "2-digit", minute: "2-digit", timeZone: "UTC" });

/** Hours and minutes as the device writes them. */
export function formatTime(date: Date | number): string {
  const minutesBehind = new Date(date).getTimezoneOffset();
  return clock.format(Number(date) - minutesBehind * 60_000);
}

export const isSameDay = (a: Date | number, b: Date | number) =>
  new Date(a).setHours(0, 0, 0, 0) === new Date(b).setHours(0, 0, 0, 0);

function isYesterday(date: Date | number): boolean {
  const day = new Date();
  day.setDate(day.getDate() - 1);
  return isSameDay(date, day);
}

/** "Today", "Yesterday" or a short date, with the year unless it is the current one. */
export function formatDateLabel(date: Date | number, locale?: string): string {
  if (isSameDay(date, Date.now())) return localeText("date.today", locale);
  return formatPastDay(date, locale);
}

const WEEK_MS = 7 * 24 * 3_600_000;

/** For lists: the time of today, then "Yesterday", the weekday, and the date. */
export function formatChatDate(date: Date, locale?: string): string {
  if (isSameDay(date, Date.now())) return formatTime(date);
  const isThisWeek = Date.now() - date.getTime() < WEEK_MS;
  return formatPastDay(date, locale, isThisWeek ? { weekday: "short" } : undefined);
}

/** With the year unless it is the current one. */
export function formatDate(date: Date | number, locale?: string, form?: Intl.DateTimeFormatOptions): string {
  const year = new Date(date).getFullYear() === new Date().getFullYear() ? undefined : "numeric";
  const language = isSupportedLocale(locale) ? locale : [];
  return new Date(date).toLocaleDateString(language, form ?? { day: "numeric", month: "short", year });
}

function formatPastDay(date: Date | number, locale?: string, form?: Intl.DateTimeFormatOptions): string {
  return isYesterday(date) ? localeText("date.yesterday", locale) : formatDate(date, locale, form);
}

/** Minutes and seconds: 65 gives "1:05". */
export function formatDuration(seconds: number): string {
  return `${Math.floor(seconds / 60)}:${String(Math.floor(seconds % 60)).padStart(2, "0")}`;
}

/** As `formatDuration`, but with hours: 3725 gives "1:02:05". */
export function formatLength(seconds: number): string {
  const hours = Math.floor(seconds / 3600);
  return hours ? `${hours}:${formatDuration(seconds % 3600).padStart(5, "0")}` : formatDuration(seconds);
}

const languageInUse = () => languageOf(currentLocale());

/** A decimal number with the separator of the current language. */
export const withDecimalSign = (number: string | number): string =>
  languageInUse() === "ru" ? `${number}`.replace(".", ",") : `${number}`;

const UNITS = { en: ["B", "KB", "MB", "GB"], ru: ["Б", "КБ", "МБ", "ГБ"] };

/** "1.5 KB" */
export function formatSize(bytes: number): string {
  const units = UNITS[languageInUse()];
  const unit = bytes > 0 ? Math.min(Math.floor(Math.log2(bytes) / 10), units.length - 1) : 0;
  return `${unit ? withDecimalSign((bytes / 1024 ** unit).toFixed(1)) : bytes} ${units[unit]}`;
}

/** Cuts a longer text, but not within a surrogate pair, and marks the cut. */
export const truncate = (text: string, maxLength: number, mark = "…"): string =>
  text.length > maxLength ? text.slice(0, maxLength).replace(/[\uD800-\uDBFF]$/, "") + mark : text;

export interface HighlightSegment {
  text: string;
  highlight: boolean;
}

/** Normalises a text for searches: lower case, and "е" for "ё", as most people write it. */
export const fold = (text: string): string => text.toLowerCase().replaceAll("ё", "е");

/** Splits a text into matches of the query and the parts between them. */
export function highlightSegments(text: string, query: string): HighlightSegment[] {
  const wanted = new RegExp(`(${query.replace(/[.*+?^${}()|[\]\\]/g, "\\$&").replace(/[её]/gi, "[её]")})`, "giu");
  const pieces = query ? text.split(wanted) : [text];
  return pieces.map((piece, i) => ({ text: piece, highlight: i % 2 > 0 })).filter((piece) => piece.text);
}
