/**
 * Locks shared by all tabs. The tabs have one stored queue, so without locks two of them could send the same action.
 * Where the browser has no locks, there is only one tab.
 */

/** Runs the task, or throws `busy` at once if another tab is running a task of that name. */
export async function tryExclusive<T>(name: string, busy: string, task: () => Promise<T>): Promise<T> {
  const { locks } = globalThis.navigator ?? {};
  if (!locks) return task();
  return locks.request(name, { ifAvailable: true }, (lock) => {
    if (!lock) throw busy;
    return task();
  });
}

/** Runs the task once no other tab is running a task of that name. */
export async function runExclusive<T>(name: string, task: () => Promise<T>): Promise<T> {
  const { locks } = globalThis.navigator ?? {};
  return locks ? locks.request(name, task) : task();
}
