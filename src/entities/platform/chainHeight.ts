import type { Api } from "./legacy";
import { findAny } from "./node/askAny";
import { BlockHeight, heightIn, type NodeInfo } from "./node/blockHeight";

/** After a fetch that found nothing, nodes are left alone for so long. */
const COOLDOWN_MS = 45_000;

/** The chain's height, asked for once at a time. */
export class ChainHeight {
  private inFlight: Promise<number> | null = null;
  private cooldownUntil = 0;
  private lastResult = 0;

  private readonly believed: BlockHeight;

  constructor(private readonly api: Api) {
    this.believed = new BlockHeight(api);
  }

  /** The height to go by after one proxy has told this one. */
  hear(height: number): number {
    return this.believed.hear(height);
  }

  /** The last known height (or 0) while nodes are not asked again. */
  get(): Promise<number> {
    if (this.inFlight) return this.inFlight;
    if (Date.now() < this.cooldownUntil) return Promise.resolve(this.lastResult);
    this.inFlight = this.fetch().finally(() => (this.inFlight = null));
    return this.inFlight;
  }

  private async fetch(): Promise<number> {
    let height = 0;
    try {
      const told = await findAny(this.api, "getnodeinfo", [], (info: NodeInfo) => heightIn(info) || undefined);
      if (told) height = await this.believed.check(told);
    } catch (error) {
      console.warn("[appInit] getBlockHeight error:", error);
    }
    if (height > 0) this.lastResult = height;
    this.cooldownUntil = height > 0 ? 0 : Date.now() + COOLDOWN_MS;
    return height;
  }
}
