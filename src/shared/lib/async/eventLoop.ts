/** Lets the event loop run other tasks, with less delay than a timer. For long loops. */
export async function yieldToEventLoop(): Promise<void> {
  const host = globalThis as { scheduler?: Partial<Scheduler> }; // older web views lack it
  if (host.scheduler?.yield) return host.scheduler.yield();
  await new Promise<void>((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(null);
  });
}

const SLICE_MS = 10;
let sliceEndsAt = 0;
let last: Promise<unknown> = Promise.resolve();

/** For one of many short tasks: runs it after the previous ones, and yields to the event loop after every 10 ms of work. */
export function runInSlices<T>(work: () => T): Promise<T> {
  const result = last.then(async () => {
    if (performance.now() > sliceEndsAt) {
      await yieldToEventLoop();
      sliceEndsAt = performance.now() + SLICE_MS;
    }
    return work();
  });
  last = result.catch(() => {});
  return result;
}
