/** Resolves after the event loop has run other work, sooner than a timer would. For long loops between chunks. */
export async function yieldToEventLoop(): Promise<void> {
  const host = globalThis as { scheduler?: Partial<Scheduler> }; // younger than some web views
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

const TURN_MS = 10;
let turnEndsAt = 0;
let last: Promise<unknown> = Promise.resolve();

/**
 * For short pieces of work of which many may come at once: does one after the other, and lets other work run in between
 * whenever they have taken 10 ms together.
 */
export function runInSlices<T>(work: () => T): Promise<T> {
  const result = last.then(async () => {
    if (performance.now() > turnEndsAt) {
      await yieldToEventLoop();
      turnEndsAt = performance.now() + TURN_MS;
    }
    return work();
  });
  last = result.catch(() => {});
  return result;
}
