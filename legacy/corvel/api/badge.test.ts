import { expect, test, vi } from "vitest";

const send = vi.fn();
Object.assign(globalThis, { desktopIpc: { send } });
const { createBadgeCounter } = await import("./badge");

test("the desktop shell's icon shows the sum of all counters, or no badge for 0", () => {
  const { notifications } = createBadgeCounter();
  notifications(3, "chat");
  notifications(2, "notifications");
  notifications(0, "chat");
  notifications(0, "notifications");
  const sums = send.mock.calls.filter(([channel]) => channel === "update-badge").map(([, sum]) => sum);
  expect(sums).toEqual([3, 5, 2, null]);
});
