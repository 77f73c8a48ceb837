/** Polling, delaying, and asynchronous work in sequence. */

/**
 * Calls `done` once the test passes or `total` ms are over; `done` is not told which. A test that throws ends only that
 * look, except the first, whose error the caller gets.
 */
export function retry(test: () => unknown, done: () => void, interval = 20, total = 0): void {
  if (test()) return done();
  const step = interval || 20;
  let elapsed = 0;
  const timer = setInterval(() => {
    const isOver = total > 0 && total <= elapsed;
    elapsed += step;
    if (!isOver && !test()) return;
    clearInterval(timer);
    done();
  }, step);
}

export const pretry = (test: () => unknown, interval?: number, total?: number): Promise<void> =>
  new Promise((resolve) => retry(test, resolve, interval, total));

/** Repeats an asynchronous test until it reports true. */
export function retryLazy(test: (report: (passed: boolean) => void) => void, done: () => void, interval = 200): void {
  test((passed) => {
    if (passed) done();
    else setTimeout(() => retryLazy(test, done, interval), interval);
  });
}

/** The results of the steps, each started after the one before has ended. Nothing for an empty list. */
export async function processArray<T, R>(list: T[], step: (item: T) => Promise<R>): Promise<R[] | undefined> {
  if (!list.length) return undefined;
  const results: R[] = [];
  for (const item of list) results.push(await step(item));
  return results;
}

type Timer = ReturnType<typeof setTimeout>;

/** Puts an action off, in place of the one that `previous` stands for. */
export function slowMade(action: () => void, previous?: Timer | null, delay = 20): Timer {
  if (previous) clearTimeout(previous);
  return setTimeout(action, delay);
}
