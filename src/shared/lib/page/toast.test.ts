import { afterEach, expect, test, vi } from "vitest";
import { useToast } from "./toast";

afterEach(() => void vi.useRealTimers());

test("a lasting toast appears again after other toasts until the user closes it", () => {
  vi.useFakeTimers();
  const { toast, lastingToast, message, action, show } = useToast();
  const closed = vi.fn();
  const shown = () => show.value && message.value;
  lastingToast("5 coins did not go out", "error", { label: "Close", run: closed });
  vi.advanceTimersByTime(3_600_000);
  expect(shown()).toBe("5 coins did not go out");
  toast("Copied");
  expect(shown()).toBe("Copied");
  vi.advanceTimersByTime(10_000);
  expect(shown()).toBe("5 coins did not go out");
  action.value!.run();
  vi.advanceTimersByTime(10_000);
  expect([shown(), closed.mock.calls.length]).toEqual([false, 1]);
});
