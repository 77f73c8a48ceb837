/** Polling, delaying, and asynchronous work in sequence. */

/**
 * Calls `done` once the test passes, or after `total` ms. If the first test throws, so does this function. Errors of
 * later ones only skip that attempt.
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

/** Runs the steps one after the other and returns their results. Undefined for an empty list. */
export async function processArray<T, R>(list: T[], step: (item: T) => Promise<R>): Promise<R[] | undefined> {
  if (!list.length) return undefined;
  const results: R[] = [];
  for (const item of list) results.push(await step(item));
  return results;
}

type Timer = ReturnType<typeof setTimeout>;

/** Debounces an action: cancels the timer `previous` and starts a new one. */
export function slowMade(action: () => void, previous?: Timer | null, delay = 20): Timer {
  if (previous) clearTimeout(previous);
  return setTimeout(action, delay);
}
