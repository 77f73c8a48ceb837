import { afterAll, beforeAll, expect, test, vi } from "vitest";
import * as dates from "./dates";

/** A time zone with daylight saving time. */
beforeAll(() => void vi.stubEnv("TZ", "America/New_York"));
afterAll(() => void vi.unstubAllEnvs());
const date = (year: number, month: number, ...rest: number[]) => new Date(year, month, ...rest);
const march5 = () => date(2024, 2, 5, 9, 7, 30, 45);

test.each([
  ["a day has eight digits", dates.dateToStrSmall(date(2024, 2, 5)), "20240305"],
  ["a minute has twelve digits", dates.dateToStr(date(2024, 2, 5, 9, 7)), "202403050907"],
  ["missing parts of a date are not shown", dates.convertDate("202401"), "2024 JAN"],
  ["a date is split into its fields", dates.dateNow(date(2024, 10, 12, 14, 45)), [2024, 11, 12, 14, 45]],
  ["fields below 10 have two digits", dates.dateNow(date(2024, 2, 5, 9, 7)), [2024, "03", "05", "09", "07"]],
  ["a formatted date is split into year, month and day", dates.strToDateArr("202403050907"), ["2024", "03", "05"]],
  ["a duration below a minute has minutes", dates.secInTime(59), "00:59"],
  ["a duration has minutes and seconds", dates.secInTime(65), "01:05"],
  ["a long duration has hours", dates.secInTime(3661), "01:01:01"],
  ["a duration is rounded to seconds", dates.secInTime(59.7), "01:00"],
  ["an ISO week belongs to the year of its Thursday", dates.getWeekNumber(date(2021, 0, 3)), [2020, 53]],
  ["an ISO week starts on Monday", dates.getWeekNumber(date(2021, 0, 4)), [2021, 1]],
  ["the first week ends on Saturday", dates.getWeek(date(2024, 0, 6, 23)), 1],
  ["the second week starts on Sunday", dates.getWeek(date(2024, 0, 7)), 2],
  ["the end of daylight saving time doesn't change the week", dates.getWeek(date(2024, 10, 3, 23)), 45],
])("%s", (_name, found, expected) => expect(found).toEqual(expected));

test("formatted dates can be parsed", () => {
  expect(dates.strToDate("20240305")).toEqual(date(2024, 2, 5));
  expect(dates.strToDateSmall(dates.dateToStrS(march5()))).toEqual(date(2024, 2, 5));
  expect(dates.strToDate(dates.dateToStrS(march5()))).toEqual(date(2024, 2, 5, 9, 7, 30));
  expect(dates.strToDateSS("20240305090730045")).toEqual(march5());
  expect(dates.utcStrToDate(dates.dateToStrUtcS(march5()))).toEqual(date(2024, 2, 5, 9, 7, 30));
  expect(dates.nowDateUtc(march5())).toEqual(date(2024, 2, 5, 14, 7, 30));
  expect(dates.utcnow(march5())).toEqual(date(2024, 2, 5, 14, 7, 30, 45));
  expect(dates.fromutc(dates.utcnow(march5()))).toEqual(march5());
});

test("weeks follow ISO 8601, and months the local time zone", () => {
  const weeks = dates.weeksInYear(2020);
  expect([weeks.length, dates.weeksInYear(2021).length]).toEqual([53, 52]);
  expect(weeks[0]).toEqual({ n: 1, date: Date.UTC(2019, 11, 30) / 1000, end: Date.UTC(2020, 0, 6) / 1000 });
  expect(weeks[52].end).toBe(date(2021, 0, 1).getTime() / 1000);
  const [, , march] = dates.monthsInYear(2024);
  expect(march.end - march.date).toBe((31 * 24 - 1) * 3600);
});

test("addSeconds changes a date and is not enumerable", () => {
  dates.extendDates();
  const moving = march5() as Date & { addSeconds(seconds: number): Date };
  expect(moving.addSeconds(-3600)).toBe(moving);
  expect(moving).toEqual(date(2024, 2, 5, 8, 7, 30, 45));
  const names: string[] = [];
  for (const name in moving) names.push(name);
  expect(names).toEqual([]);
  Reflect.deleteProperty(Date.prototype, "addSeconds");
});
