import { afterEach, expect, test, vi } from "vitest";
import { formatChatDate, formatDateLabel, formatDuration, formatTime, highlightSegments, truncate } from "./format";

afterEach(() => vi.useRealTimers());

test("today and yesterday are named, and other days have a date, also around New Year", () => {
  vi.useFakeTimers({ now: new Date(2026, 0, 1, 0, 30) });
  expect(formatDateLabel(new Date(2026, 0, 1, 0, 1), "en")).toBe("Today");
  expect(formatDateLabel(new Date(2025, 11, 31, 23, 59), "ru")).toBe("Вчера");
  expect(formatDateLabel(new Date(2025, 11, 30), "en")).toBe("Dec 30, 2025");
  expect(formatDateLabel(new Date(2026, 4, 2), "en")).toBe("May 2");
});

test("a list shows the time, the weekday or the date, depending on the age", () => {
  vi.useFakeTimers({ now: new Date(2026, 5, 20, 12) });
  const label = (...date: [number, number, number, number]) => formatChatDate(new Date(...date), "en");
  expect(label(2026, 5, 20, 9)).toMatch(/^0?9:00/);
  expect(label(2026, 5, 19, 23)).toBe("Yesterday");
  expect(label(2026, 5, 14, 13)).toBe("Sun");
  expect(label(2026, 5, 12, 9)).toBe("Jun 12");
  expect(label(2025, 5, 12, 9)).toBe("Jun 12, 2025");
});

test("times are shown in the device's current time zone, with daylight saving time", () => {
  const times = ["Europe/Berlin", "Asia/Tokyo"].map((zone) => {
    vi.stubEnv("TZ", zone);
    return [1, 7].map((month) => formatTime(Date.UTC(2026, month, 1, 0, 30)).slice(0, 5));
  });
  vi.unstubAllEnvs();
  expect(times).toEqual([
    ["01:30", "02:30"],
    ["09:30", "09:30"],
  ]);
});

test.each([
  [0, "0:00"],
  [59.9, "0:59"],
  [125, "2:05"],
  [3600, "60:00"],
])("%d seconds are %s", (seconds, text) => expect(formatDuration(seconds)).toBe(text));

test.each([
  ["Hello hello", "LL", ["He", "*ll", "o he", "*ll", "o"]],
  ["Hello", "", ["Hello"]],
  ["Hello", "x", ["Hello"]],
  ["", "x", []],
  ["Ёлка, елка", "ЕЛК", ["*Ёлк", "а, ", "*елк", "а"]],
  ["İzmir (1.5)", "(1.", ["İzmir ", "*(1.", "5)"]],
])("highlights in %j the text %j", (text, query, marked) =>
  expect(highlightSegments(text, query).map((piece) => (piece.highlight ? "*" : "") + piece.text)).toEqual(marked),
);

test("a text is cut before an emoji that would be split", () => {
  expect(["abc", "abcd", "ab😀"].map((text) => truncate(text, 3))).toEqual(["abc", "abc…", "ab…"]);
});
