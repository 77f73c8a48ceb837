/**
 * Processor time of the page's own thread, for what has to be ready before a person notices: unlike the time that passes, it
 * is nearly the same when the machine has much else to do.
 */
import { cdp } from "vitest/browser";

/** `ts` and `tdur` (the processor time) in µs. */
interface TraceEvent {
  name: string;
  pid: number;
  tid: number;
  ts: number;
  tdur?: number;
}

/** What the browser did meanwhile, in its order. */
async function trace(run: () => Promise<unknown>): Promise<TraceEvent[]> {
  const session = cdp();
  const events: TraceEvent[] = [];
  const collect = ({ value }: { value: object[] }) => void events.push(...(value as TraceEvent[]));
  session.on("Tracing.dataCollected", collect);
  const isComplete = new Promise((resolve) => session.once("Tracing.tracingComplete", resolve));
  await session.send("Tracing.start", { traceConfig: { includedCategories: ["toplevel", "devtools.timeline"] } });
  await run();
  await session.send("Tracing.end");
  await isComplete;
  session.off("Tracing.dataCollected", collect);
  return events.sort((a, b) => a.ts - b.ts);
}

export interface Work {
  /** ms of each task. */
  tasks: number[];
  /** ms for each frame: all that was done since the one before. */
  frames: number[];
}

const frame = () => new Promise(requestAnimationFrame);

export async function workOf(run: () => Promise<unknown>): Promise<Work> {
  const events = await trace(async () => {
    await frame();
    await run();
    await frame();
  });
  const isFrame = ({ name }: TraceEvent) => name === "FireAnimationFrame";
  const { pid, tid } = events.findLast(isFrame)!;
  const tasks: { time: number; isFrame: boolean }[] = [];
  for (const event of events.filter((one) => one.pid === pid && one.tid === tid)) {
    if (event.name === "ThreadControllerImpl::RunTask") tasks.push({ time: (event.tdur ?? 0) / 1000, isFrame: false });
    else if (isFrame(event) && tasks.length) tasks.at(-1)!.isFrame = true;
  }
  const frames = [0];
  for (const task of tasks) {
    frames[frames.length - 1] += task.time;
    if (task.isFrame) frames.push(0);
  }
  return { tasks: tasks.map(({ time }) => time), frames: frames.slice(1, -1) }; // the first one only began the count
}
