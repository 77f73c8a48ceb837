import { expect, test } from "vitest";
import { useAsyncAction } from "./asyncAction";

test("reports the progress of an action, and keeps its result or error until the next call", async () => {
  const { data, error, isLoading, fetchState, execute } = useAsyncAction(async (divisor: number) => {
    if (!divisor) throw new Error("by zero");
    return 6 / divisor;
  });
  const first = execute(2);
  expect([isLoading.value, fetchState.value]).toEqual([true, 1]);
  expect([await first, data.value, fetchState.value]).toEqual([3, 3, 2]);
  expect(await execute(0)).toBeUndefined();
  expect([error.value, data.value, fetchState.value, isLoading.value]).toEqual([new Error("by zero"), null, 3, false]);
});
