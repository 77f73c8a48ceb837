/** Times, dates and found words as the views show them. */
import { isSupportedLocale, translate, type TextKey } from "#shared/i18n/index";
import { currentLocale, languageOf } from "#shared/i18n/language";

export { isSupportedLocale };

/** The text of a key in the given language; without a known one in the language in use. */
export const localeText = (key: TextKey, locale?: string): string => translate(key, {}, locale);

/** Made once, since that takes longer than drawing a message. It would keep the time zone of that moment. */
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

/** "Today", "Yesterday" or a short date, with the year when it is another one. */
export function formatDateLabel(date: Date | number, locale?: string): string {
  if (isSameDay(date, Date.now())) return localeText("date.today", locale);
  return formatPastDay(date, locale);
}

const WEEK_MS = 7 * 24 * 3_600_000;

/** As short as a list wants it: the time of today, then "Yesterday", the weekday, and the date. */
export function formatChatDate(date: Date, locale?: string): string {
  if (isSameDay(date, Date.now())) return formatTime(date);
  const isThisWeek = Date.now() - date.getTime() < WEEK_MS;
  return formatPastDay(date, locale, isThisWeek ? { weekday: "short" } : undefined);
}

/** With the year when it is another one. */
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

/** The same with hours where there are any: 3725 gives "1:02:05". */
export function formatLength(seconds: number): string {
  const hours = Math.floor(seconds / 3600);
  return hours ? `${hours}:${formatDuration(seconds % 3600).padStart(5, "0")}` : formatDuration(seconds);
}

const languageInUse = () => languageOf(currentLocale());

/** A number that has a point, with the decimal sign of the language in use. */
export const withDecimalSign = (number: string | number): string =>
  languageInUse() === "ru" ? `${number}`.replace(".", ",") : `${number}`;

const UNITS = { en: ["B", "KB", "MB", "GB"], ru: ["Б", "КБ", "МБ", "ГБ"] };

/** "1.5 KB" */
export function formatSize(bytes: number): string {
  const units = UNITS[languageInUse()];
  const unit = bytes > 0 ? Math.min(Math.floor(Math.log2(bytes) / 10), units.length - 1) : 0;
  return `${unit ? withDecimalSign((bytes / 1024 ** unit).toFixed(1)) : bytes} ${units[unit]}`;
}

export interface HighlightSegment {
  text: string;
  highlight: boolean;
}

/** As searches compare it: whatever the case of the letters, and with "ё" as most people write it. */
export const fold = (text: string): string => text.toLowerCase().replaceAll("ё", "е");

/** Cuts a text into found and other pieces, as searches find them. */
export function highlightSegments(text: string, query: string): HighlightSegment[] {
  const wanted = new RegExp(`(${query.replace(/[.*+?^${}()|[\]\\]/g, "\\$&").replace(/[её]/gi, "[её]")})`, "giu");
  const pieces = query ? text.split(wanted) : [text];
  return pieces.map((piece, i) => ({ text: piece, highlight: i % 2 > 0 })).filter((piece) => piece.text);
}
