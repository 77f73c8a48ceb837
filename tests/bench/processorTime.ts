import { cdp } from "vitest/browser";

/**
 * Milliseconds that the page's own thread has worked: unlike the time that passes, it is nearly the same when the machine has
 * much else to do.
 */
export async function processorTime(run: () => Promise<unknown>): Promise<number> {
  const session = cdp();
  await session.send("Performance.enable", { timeDomain: "threadTicks" });
  const spent = async () => {
    const { metrics } = await session.send("Performance.getMetrics");
    return metrics.find(({ name }) => name === "TaskDuration")!.value * 1000;
  };
  const before = await spent();
  await run();
  return (await spent()) - before;
}
