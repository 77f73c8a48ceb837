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
