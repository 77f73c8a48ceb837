import { expect, it } from "vitest";
import type { DisplayMessage } from "#entities/chat/types";
import { keepItems, timelineItems } from "./timelineItems";

const MINUTE = 60_000;
const NOON = new Date(2026, 4, 5, 12).getTime();

const message = (name: string, minutes: number, rest: Partial<DisplayMessage> = {}): DisplayMessage => ({
  id: name,
  roomId: "!r",
  senderId: name[0],
  content: name,
  timestamp: NOON + minutes * MINUTE,
  status: "sent",
  type: "text",
  ...rest,
});

const context = { isGroup: true, hasRuns: true, ownAddress: "m" };

/** One word for each item: runs in brackets. */
const lines = (messages: DisplayMessage[], more?: Partial<Parameters<typeof timelineItems>[1]>) =>
  timelineItems(messages, { ...context, ...more }).map((item) => {
    if (item.kind === "message") return `${item.startsRun ? "[" : ""}${item.message.id}${item.endsRun ? "]" : ""}`;
    return item.kind === "unread" ? `${item.count} unread` : item.kind === "day" ? "day" : item.message.id;
  });

const day = [
  message("a1", 0),
  message("a2", 0.5),
  message("m1", 0.8),
  message("a3", 5),
  message("empty", 5.1, { content: "" }),
  message("a4", 5.5),
  message("a5", 12 * 60),
];

it("marks days and runs, and leaves out empty messages", () => {
  expect(lines(day)).toEqual(["day", "[a1", "a2]", "[m1]", "[a3", "a4]", "day", "[a5]"]);
  expect(lines(day, { hasRuns: false }).slice(1, 3)).toEqual(["[a1]", "[a2]"]);
});

it("puts the unread line above the first unread message of others, once it is loaded", () => {
  const unread = { timestamp: NOON + 5 * MINUTE, count: 3 };
  expect(lines(day, { unread })).toEqual(["day", "[a1", "a2]", "[m1]", "3 unread", "[a3", "a4]", "day", "[a5]"]);
  const amid = { timestamp: NOON + 5.5 * MINUTE, count: 2 };
  expect(lines(day, { unread: amid }).slice(4, 7)).toEqual(["[a3]", "2 unread", "[a4]"]);
  expect(lines(day.slice(3), { unread })[0]).toBe("3 unread");
  expect(lines(day.slice(4), { unread })).not.toContain("3 unread");
});

it("one line stands for all messages from before joining", () => {
  const unreadable = { decryptionStatus: "failed" } as const;
  const talk = [
    message("a1", -24 * 60, unreadable),
    message("a2", 0, unreadable),
    message("a poll", 0.1),
    message("a3", 0.2, unreadable),
    message("a4", 0.3),
    message("a5", 2, unreadable),
  ];
  const joinedAt = NOON + MINUTE;
  expect(lines(talk, { joinedAt })).toEqual(["day", "[a poll]", "a3", "[a4]", "[a5]"]);
  const unread = { timestamp: NOON, count: 3 };
  expect(lines(talk.toSpliced(2, 1), { joinedAt, unread })).toEqual(["day", "a3", "3 unread", "[a4]", "[a5]"]);
});

it("keeps the objects of unchanged items", () => {
  const before = timelineItems(day, context);
  const changed = { ...day[1], edited: true };
  const after = keepItems(timelineItems(day.with(1, changed), context), before);
  expect(after.filter((item, i) => item !== before[i])).toEqual([expect.objectContaining({ message: changed })]);
});
