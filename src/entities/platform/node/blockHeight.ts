/**
 * The chain's height. Chat messages are encrypted with it, coins are locked until it, and missed events are fetched since
 * it, so a single proxy must not be able to make it up.
 */
import { readNodeInfo } from "./nodeInfo";
import { askAll, type Proxies } from "./quorum";

/** The blocks of one week. A node that lags by no more than that still confirms a greater height. */
const MAX_LAG = 10_080;
/**
 * A height that only one proxy reports is plausible up to this many blocks above the last agreed one, plus twice the
 * usual number for the time since then.
 */
const MAX_AHEAD = 200;
const MAX_BLOCKS_PER_MINUTE = 2;

/** The greatest height that a second proxy confirms, or the lowest one if none is confirmed. */
export async function agreedHeight(api: Proxies): Promise<number | undefined> {
  const answers = await askAll(api, "getnodeinfo", []);
  const heights = answers.flatMap((answer) => readNodeInfo(answer).height || []).toSorted((a, b) => b - a);
  return heights.find((height, i) => height - heights[i + 1] <= MAX_LAG) ?? heights.at(-1);
}

export class BlockHeight {
  #agreed = { height: 0, at: Date.now() };
  #highest = 0;

  constructor(protected readonly api: Proxies) {}

  /** Takes the height that one proxy reports, unless it is implausible or lower. Returns the height to use. */
  update(height: number): number {
    if (this.#isPlausible(height)) this.#highest = Math.max(this.#highest, height);
    return this.#highest;
  }

  /** Like `update`, but asks all proxies when the reported height is implausible. */
  async verify(height: number): Promise<number> {
    if (!this.#isPlausible(height)) {
      this.#highest = (await agreedHeight(this.api)) ?? height;
      this.#agreed = { height: this.#highest, at: Date.now() };
    }
    return this.update(height);
  }

  #isPlausible(height: number): boolean {
    const minutes = (Date.now() - this.#agreed.at) / 60_000;
    return height <= this.#agreed.height + MAX_AHEAD + minutes * MAX_BLOCKS_PER_MINUTE;
  }
}
