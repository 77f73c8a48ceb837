import { cdp } from "vitest/browser";

/**
 * The processor time of the page's main thread, in milliseconds. Unlike the elapsed time, it hardly depends on other load on the
 * machine.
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
