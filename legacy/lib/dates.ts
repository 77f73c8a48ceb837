/** Times as the chain's older records write them: digits only, the year first. */
const MONTHS = ["JAN", "FEB", "MAR", "APR", "MAY", "JUN", "JUL", "AUG", "SEP", "OCT", "NOV", "DEC"];

const digits = (...fields: number[]): string => fields.map((field) => String(field).padStart(2, "0")).join("");

/** To the minute, in local time: "202401021530". */
export const dateToStr = (date = new Date()): string =>
  digits(date.getFullYear(), date.getMonth() + 1, date.getDate(), date.getHours(), date.getMinutes());

/** To the millisecond, in UTC. */
export const dateToStrUTCSS = (date = new Date()): string => date.toISOString().replace(/\D/g, "");

/** The moment that UTC digits name, to the second. */
export function utcStrToDate(text: string): Date {
  const [, year, month, day, hour, minute, second] = /^(\d{4})(\d\d)(\d\d)(\d\d)?(\d\d)?(\d\d)?/.exec(text) ?? [];
  return new Date(Date.UTC(+year, +month - 1, +day, +(hour ?? 0), +(minute ?? 0), +(second ?? 0)));
}

/** "202401021530" gives "2024 JAN 02, 15:30"; what is missing at its end is left out. */
export function convertDate(text: string): string {
  const [, year, month, day, hour, minute] = /^(.{0,4})(.{0,2})(.{0,2})(.{0,2})(.{0,2})/.exec(text)!;
  const date = [year, month && MONTHS[Number(month) - 1], day].filter(Boolean).join(" ");
  return hour ? `${date}, ${hour}${minute ? `:${minute}` : "H"}` : date;
}
