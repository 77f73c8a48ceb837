const MONTHS = ["JAN", "FEB", "MAR", "APR", "MAY", "JUN", "JUL", "AUG", "SEP", "OCT", "NOV", "DEC"];

/** "202401021530" gives "2024 JAN 02, 15:30"; what is missing at its end is left out. */
export function convertDate(digits: string): string {
  const [, year, month, day, hour, minute] = /^(.{0,4})(.{0,2})(.{0,2})(.{0,2})(.{0,2})/.exec(digits)!;
  const date = [year, month && MONTHS[Number(month) - 1], day].filter(Boolean).join(" ");
  return hour ? `${date}, ${hour}${minute ? `:${minute}` : "H"}` : date;
}
