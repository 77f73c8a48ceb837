/**
 * The chain's clock. Signed transactions contain its time, so a single proxy must not be able to set it. The clock of the
 * device counts as one more source.
 */
import { readNodeInfo } from "./nodeInfo";
import { askAll, type Proxies } from "./quorum";

/** Seconds. Such a difference does no harm. */
const TOLERANCE = 120;
/**
 * Seconds that a single proxy may differ from the device, as with a wrong time zone. A transaction that is signed for a
 * later time is not mined before, so a greater difference needs a second proxy.
 */
const MAX_UNCONFIRMED = 24 * 3600;

const aheadOfDevice = (time: number, now = Date.now()) => time - Math.floor(now / 1000);

/**
 * By how many seconds the chain's clock is ahead of this device, after a proxy has reported `time`. The request was
 * sent at `asked` (in ms). The `known` value stays if the difference is only the delay of the answer: else a later
 * signature could get an earlier time.
 */
export async function chainClockOffset(api: Proxies, time: number, asked: number, known = 0): Promise<number> {
  const ahead = aheadOfDevice(time);
  if (Math.abs(ahead) <= TOLERANCE) return Math.max(ahead, Math.min(known, aheadOfDevice(time, asked)));
  const answers = await askAll(api, "getnodeinfo", []);
  const times = answers.map((answer) => readNodeInfo(answer).time).filter(Boolean);
  const offsets = times.map((one) => aheadOfDevice(one));
  if (offsets.length === 1 && offsets[0] <= MAX_UNCONFIRMED) return offsets[0];
  return [0, ...offsets].toSorted((a, b) => a - b)[Math.floor(offsets.length / 2)];
}
