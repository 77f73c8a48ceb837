/**
 * The chain's clock. Signed transactions contain its time, so a single proxy must not be able to set it. The clock of the
 * device counts as one more source.
 */
import { readNodeInfo } from "./nodeInfo";
import { askAll, type Proxies } from "./quorum";

/** Seconds. A smaller offset does no harm, so the answer of one proxy is enough. */
const TOLERANCE = 120;
/**
 * Seconds that the clock of a single proxy may be ahead of the device's, as with a wrong time zone. A transaction that
 * is signed for a later time is not mined before, so a greater difference needs a second proxy.
 */
const MAX_UNCONFIRMED = 24 * 3600;

const aheadOfDevice = (time: number, now = Date.now()) => time - Math.floor(now / 1000);

/**
 * By how many seconds the chain's clock is ahead of this device. `time` is the clock of the proxy that has just replied
 * to a request sent at `requestedAt` (in ms), and `known` is the previous result.
 */
export async function chainClockOffset(api: Proxies, time: number, requestedAt: number, known = 0): Promise<number> {
  // the proxy read its clock between the request and its reply, so the offset is between these two
  const [min, max] = [aheadOfDevice(time), aheadOfDevice(time, requestedAt)];
  // a known offset in this range stays: otherwise a later signature could get an earlier time
  if (Math.abs(min) <= TOLERANCE) return Math.max(min, Math.min(known, max));
  const answers = await askAll(api, "getnodeinfo", []);
  const times = answers.map((answer) => readNodeInfo(answer).time).filter(Boolean);
  const offsets = times.map((one) => aheadOfDevice(one));
  if (offsets.length === 1 && offsets[0] <= MAX_UNCONFIRMED) return offsets[0];
  return [0, ...offsets].toSorted((a, b) => a - b)[Math.floor(offsets.length / 2)]; // the median; 0 stands for the device
}
