import { expect, test, vi } from "vitest";
import { RifTicker } from "./ticker";

test("tasks run in order in the next frame, even if one fails, and no frame is requested without tasks", () => {
  const frames: (() => void)[] = [];
  vi.stubGlobal("requestAnimationFrame", (run: () => void) => frames.push(run));
  vi.spyOn(console, "error").mockImplementation(() => {});
  const ticker = new RifTicker();
  const ran: string[] = [];
  ticker.add(() => {
    ran.push("first");
    ticker.add(() => ran.push("added"));
    throw new Error("first");
  });
  ticker.cancel(ticker.add(() => ran.push("cancelled")));
  ticker.add(() => ran.push("last"));
  expect(frames).toHaveLength(1);

  frames[0]();
  expect(ran).toEqual(["first", "last", "added"]);
  expect(frames).toHaveLength(1);
  ticker.add(() => ran.push("later"));
  expect(frames).toHaveLength(2);
});
