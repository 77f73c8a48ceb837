import type { hShare } from "../../../display/index";
import type { Platform } from "../../platform";

/** Loads a feed together with the data of its videos. */
export class Feed {
  readonly #platform: Platform;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  /** Returns an empty feed on errors. */
  get = async ({ author, count = 30, depth = 10_000 }: { author?: string; count?: number; depth?: number } = {}) => {
    const { app, sdk } = this.#platform;
    const { getprofilefeed, hierarchical } = sdk.node.shares;
    const query = { count, depth, lang: app.localization.key, ...(author && { author }) };
    const shares = await new Promise<hShare[]>((done) =>
      (author ? getprofilefeed : hierarchical)(query, done, "clear"),
    );
    return { shares, videocache: sdk.videos.storage };
  };
}
