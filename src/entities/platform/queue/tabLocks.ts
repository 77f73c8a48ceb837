/**
 * Runs the task unless another tab runs one of that name: then it fails at once with `busy`. Tabs share the stored queue,
 * so without this two of them could send the same action. Hosts without locks have but one page.
 */
export async function tryExclusive<T>(name: string, busy: string, task: () => Promise<T>): Promise<T> {
  const { locks } = globalThis.navigator ?? {};
  if (!locks) return task();
  return locks.request(name, { ifAvailable: true }, (lock) => {
    if (!lock) throw busy;
    return task();
  });
}

/** As above, but waits until the other tabs are done. */
export async function runExclusive<T>(name: string, task: () => Promise<T>): Promise<T> {
  const { locks } = globalThis.navigator ?? {};
  return locks ? locks.request(name, task) : task();
}
