import { expect, type TestContext } from "vitest";

declare module "vitest" {
  interface TaskMeta {
    figures?: string[];
  }
}

/** Prints a figure and its bound. The benchmark fails if the figure is above. */
export function withinBound({ task }: TestContext, what: string, figure: number, bound: number, unit = "ms"): void {
  const mark = figure <= bound ? "ok     " : "TOO BIG";
  const line = `${mark} ${what}: ${figure.toFixed(2)} ${unit}, bound ${bound.toFixed(2)} ${unit}`;
  (task.meta.figures ??= []).push(line);
  expect.soft(figure, what).toBeLessThanOrEqual(bound);
}

export const medianOf = (times: number[]) => times.toSorted((a, b) => a - b)[times.length >> 1];

/** The median time in ms of several runs. */
export async function medianTime(run: () => unknown, runs = 5): Promise<number> {
  const times: number[] = [];
  for (let i = 0; i < runs; i++) {
    const start = performance.now();
    await run();
    times.push(performance.now() - start);
  }
  return medianOf(times);
}

/** The longest task, in ms, that blocked the page during the run; 0 if none took 50 ms, since browsers don't report those. */
export async function longestTask(run: () => unknown): Promise<number> {
  const tasks: number[] = [];
  await new Promise((resolve) => setTimeout(resolve, 100)); // so that the current task doesn't count
  const observer = new PerformanceObserver((list) => tasks.push(...list.getEntries().map((entry) => entry.duration)));
  observer.observe({ type: "longtask" });
  await run();
  await new Promise((resolve) => setTimeout(resolve, 100));
  observer.disconnect();
  return Math.max(0, ...tasks);
}
