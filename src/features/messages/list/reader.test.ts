import { expect, it } from "vitest";
import { createReader } from "./reader";

type Reader = ReturnType<typeof createReader>;

const said = (minute: number) => ({ id: `$${minute}`, timestamp: minute * 60_000 });
const listed = [1, 2, 3, 4, 5].map(said);
const [first, last] = [said(1), said(5)];

const opened = (isAtEnd: boolean) => (reader: Reader) => {
  reader.leave();
  reader.resume(last.timestamp);
  reader.move(isAtEnd, last.timestamp, false);
};
const missed = (reader: Reader) => reader.leave(reader.stand.value === "following");
const scrolled = (reader: Reader) => reader.move(false, last.timestamp, true);
const looked = (after: number) => (reader: Reader) => void reader.see(listed, after * 60_000, last.timestamp);
const wentOn = (reader: Reader) => reader.stayWith(last.timestamp);

it.each<[string, ((reader: Reader) => void)[], Parameters<Reader["placeFor"]>, ReturnType<Reader["placeFor"]>]>([
  ["opens where the unread messages begin", [], [first], "unread"],
  ["opens at the end, with nothing unread", [], [], "end"],
  ["opens at what was written meanwhile", [], [first, Infinity], "end"],
  ["is led from the newest messages to what came late", [opened(true), looked(2)], [first], "unread"],
  ["stays with what they have seen", [opened(true), looked(0)], [first], undefined],
  ["stays at the newest messages, having gone there", [opened(true), wentOn], [first], "button"],
  ["is led to what was missed since they went there", [opened(true), wentOn, missed], [said(6)], "unread"],
  ["follows, and has seen what comes late of what is said now", [opened(true)], [said(7)], undefined],
  ["has not seen what is said while they read further up", [opened(false)], [said(7)], "button"],
  ["is led nowhere before all that was missed is known", [opened(false), missed], [said(7)], undefined],
  ["comes back to where it begins", [opened(true), missed], [said(7)], "unread"],
  ["comes back to the end, with nothing missed", [opened(true), missed], [], "end"],
  ["comes back and reads on by themselves", [opened(true), missed, scrolled], [said(7)], undefined],
])("who %s", (_, events, [unread, answeredAt], expected) => {
  const reader = createReader();
  for (const event of events) event(reader);
  expect(reader.placeFor(unread, answeredAt)).toBe(expected);
});
