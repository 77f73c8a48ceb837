/** Dates in the format of older records on the chain: digits only, from the year to the minute or second. */
const MONTHS = ["JAN", "FEB", "MAR", "APR", "MAY", "JUN", "JUL", "AUG", "SEP", "OCT", "NOV", "DEC"];
const WEEK_SECONDS = 604_800;
const DAY_MS = 86_400_000;
/** The number of digits up to each unit. */
const DAY_LENGTH = 8;
const MINUTE_LENGTH = 12;
const SECOND_LENGTH = 14;

export const addZero = (value: number | string): number | string => (Number(value) < 10 ? `0${value}` : value);

const fieldsOf = (date: Date) => [
  date.getFullYear(),
  date.getMonth() + 1,
  date.getDate(),
  date.getHours(),
  date.getMinutes(),
  date.getSeconds(),
];
const formatLocal = (length: number, date = new Date()): string =>
  fieldsOf(date).map(addZero).join("").slice(0, length);

export const dateToStrSmall = (date?: Date): string => formatLocal(DAY_LENGTH, date);
/** In local time, such as "202401021530". */
export const dateToStr = (date?: Date): string => formatLocal(MINUTE_LENGTH, date);
export const dateToStrS = (date?: Date): string => formatLocal(SECOND_LENGTH, date);

/** In UTC, with milliseconds. */
export const dateToStrUTCSS = (date = new Date()): string => date.toISOString().replace(/\D/g, "");
export const dateToStrUtc = (date?: Date): string => dateToStrUTCSS(date).slice(0, MINUTE_LENGTH);
export const dateToStrUtcS = (date?: Date): string => dateToStrUTCSS(date).slice(0, SECOND_LENGTH);

type Fields = [year: number, month: number, day: number, hour: number, minute: number, second: number];
function parseFields(text: string): Fields {
  const [, year, month, day, ...time] = /^(\d{4})(\d\d)(\d\d)(\d\d)?(\d\d)?(\d\d)?/.exec(text) ?? [];
  const [hour, minute, second] = time.map((field) => Number(field ?? 0));
  return [Number(year), Number(month) - 1, Number(day), hour, minute, second];
}

export const strToDateArr = (text: string): string[] => [text.slice(0, 4), text.slice(4, 6), text.slice(6, DAY_LENGTH)];
export const strToDate = (text: string): Date => new Date(...parseFields(text));
export const strToDateSmall = (text: string): Date => strToDate(text.slice(0, DAY_LENGTH));
export const strToDateSS = (text: string): Date =>
  new Date(...parseFields(text), Number(text.slice(SECOND_LENGTH, SECOND_LENGTH + 3)) || 0);

/** Parses a UTC date, without milliseconds. */
export const utcStrToDate = (text: string): Date => new Date(Date.UTC(...parseFields(text)));

/** A date whose local time is the UTC time of the given one. */
export const nowDateUtc = (date?: Date): Date => strToDate(dateToStrUtcS(date));

const addMinutes = (date: Date, minutes: number) => new Date(date.getTime() + minutes * 60_000);
/** Like `nowDateUtc`, but keeps the milliseconds. `fromutc` reverses it. */
export const utcnow = (date = new Date()): Date => addMinutes(date, date.getTimezoneOffset());
export const fromutc = (date = new Date()): Date => addMinutes(date, -date.getTimezoneOffset());

export function dateNow(date = new Date()): (number | string)[] {
  const [year, ...fields] = fieldsOf(date).slice(0, 5);
  return [year, ...fields.map(addZero)];
}

/** "202401021530" gives "2024 JAN 02, 15:30". Missing parts at the end are left out. */
export function convertDate(text: string): string {
  const [, year, month, day, hour, minute] = /^(.{0,4})(.{0,2})(.{0,2})(.{0,2})(.{0,2})/.exec(text)!;
  const date = [year, month && MONTHS[Number(month) - 1], day].filter(Boolean).join(" ");
  return hour ? `${date}, ${hour}${minute ? `:${minute}` : "H"}` : date;
}

/** 65 gives "01:05", 3661 "01:01:01". */
export function secInTime(seconds: number): string {
  const whole = Math.round(seconds);
  const [hours, ...rest] = [Math.trunc(whole / 3600), Math.trunc((whole % 3600) / 60), whole % 60];
  return [...(hours ? [hours] : []), ...rest].map(addZero).join(":");
}

/** Calculated in UTC, where all days have the same length. */
const dayNumber = (date: Date) => Date.UTC(date.getFullYear(), date.getMonth(), date.getDate()) / DAY_MS;

/** Weeks start on Sunday. The first week starts on January 1. */
export function getWeek(date = new Date()): number {
  const newYear = new Date(date.getFullYear(), 0, 1);
  return Math.ceil((dayNumber(date) - dayNumber(newYear) + newYear.getDay() + 1) / 7);
}

/** According to ISO 8601, where a week belongs to the year of its Thursday. */
export function getWeekNumber(date = new Date()): [year: number, week: number] {
  const thursday = dayNumber(date) + 4 - (date.getDay() || 7);
  const year = new Date(thursday * DAY_MS).getUTCFullYear();
  return [year, Math.ceil((thursday - Date.UTC(year, 0, 1) / DAY_MS + 1) / 7)];
}

interface Period {
  n: number;
  date: number;
  end: number;
}
const secondsOf = (date: Date) => date.getTime() / 1000;

/** The ISO weeks of the year, in seconds. */
export function weeksInYear(year: number): Period[] {
  const [, lastWeek] = getWeekNumber(new Date(year, 11, 28)); // December 28 is always in the last week
  const january4 = new Date(Date.UTC(year, 0, 4)); // always in the first week
  const monday = secondsOf(january4) - ((january4.getUTCDay() || 7) - 1) * (DAY_MS / 1000);
  return Array.from({ length: lastWeek }, (_, i) => {
    const date = monday + i * WEEK_SECONDS;
    return { n: i + 1, date, end: Math.min(date + WEEK_SECONDS, secondsOf(new Date(year + 1, 0, 1))) };
  });
}

export const monthsInYear = (year: number): Period[] =>
  MONTHS.map((_, i) => ({
    n: i + 1,
    date: secondsOf(new Date(year, i, 1)),
    end: secondsOf(new Date(year, i + 1, 1)),
  }));

/** Pages call `date.addSeconds(30)`. */
export function extendDates(): void {
  function addSeconds(this: Date, seconds: number): Date {
    this.setTime(this.getTime() + seconds * 1000);
    return this;
  }
  Object.defineProperty(Date.prototype, "addSeconds", { value: addSeconds, writable: true, configurable: true });
}
