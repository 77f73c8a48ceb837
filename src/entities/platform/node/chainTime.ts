/** The chain's clock stands in what is signed, so one proxy must not set it alone. The device's own clock is a witness too. */
import { readNodeInfo } from "./nodeInfo";
import { askAll, type Proxies } from "./quorum";

/** Seconds that change nothing for anybody. */
const CLOSE = 120;
/** Clocks go wrong by time zones. What is signed for a later time arrives only then, so no proxy alone may tell more. */
const MAX_ALONE = 24 * 3600;

const aheadOfDevice = (time: number, now = Date.now()) => time - Math.floor(now / 1000);

/**
 * By how many seconds the chain's clock is ahead of this device, after a proxy has reported `time`. The request was
 * sent at `asked` (in ms). The `known` value stays if the difference is only the delay of the answer: else a later
 * signature could get an earlier time.
 */
export async function chainClockOffset(api: Proxies, time: number, asked: number, known = 0): Promise<number> {
  const ahead = aheadOfDevice(time);
  if (Math.abs(ahead) <= CLOSE) return Math.max(ahead, Math.min(known, aheadOfDevice(time, asked)));
  const answers = await askAll(api, "getnodeinfo", []);
  const told = answers.flatMap((answer) => {
    const { time } = readNodeInfo(answer);
    return time ? aheadOfDevice(time) : [];
  });
  if (told.length === 1 && told[0] <= MAX_ALONE) return told[0];
  return [0, ...told].toSorted((a, b) => a - b)[Math.floor(told.length / 2)];
}
