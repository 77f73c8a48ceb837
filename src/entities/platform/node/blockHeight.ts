/**
 * The chain's height, which no proxy can make up alone: messages are sealed with it, coins locked, and news asked for since it. The
 * highest one counts that another is near, so a node that catches up holds nobody back.
 */
import { readNodeInfo } from "./nodeInfo";
import { askAll, type Proxies } from "./quorum";

/** A week of blocks: a node that catches up. */
const MAX_BEHIND = 10_080;
/** Blocks by which one proxy may be ahead of what others have told: some hours, and twice as many as come since. */
const MAX_AHEAD = 200;
const BLOCKS_A_MINUTE = 2;

/** What all proxies that answer tell together. The lowest where each is far from the others. */
export async function agreedHeight(api: Proxies): Promise<number | undefined> {
  const answers = await askAll(api, "getnodeinfo", []);
  const heights = answers.flatMap((answer) => readNodeInfo(answer).height || []).toSorted((a, b) => b - a);
  return heights.find((height, i) => height - heights[i + 1] <= MAX_BEHIND) ?? heights.at(-1);
}

export class BlockHeight {
  #witnessed = { height: 0, at: Date.now() };
  #highest = 0;

  constructor(protected readonly api: Proxies) {}

  /** The height to go by after one proxy has told this one. It never sinks because of one that is behind. */
  hear(height: number): number {
    if (this.#isPossible(height)) this.#highest = Math.max(this.#highest, height);
    return this.#highest;
  }

  /** As above, but asks the others where so many blocks can't have come. */
  async check(height: number): Promise<number> {
    if (!this.#isPossible(height)) {
      this.#highest = (await agreedHeight(this.api)) ?? height;
      this.#witnessed = { height: this.#highest, at: Date.now() };
    }
    return this.hear(height);
  }

  #isPossible(height: number): boolean {
    const { height: witnessed, at } = this.#witnessed;
    return height <= witnessed + MAX_AHEAD + ((Date.now() - at) / 60_000) * BLOCKS_A_MINUTE;
  }
}
