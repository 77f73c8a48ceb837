/** Counts new posts by kind, for the badges of the page. */
import type { Platform } from "../../platform";

type Counts = Record<string, number>;

/** A node's summary of one or more new blocks. */
export interface BlockSummary {
  msg?: string;
  block?: number;
  height?: number;
  /** New posts of followed accounts. */
  sharesSubscr?: number;
  /** New posts by language. */
  sharesLang?: Counts;
  /** New posts by kind, then by language. */
  contentsLang?: Record<string, Counts | undefined>;
  contentsSubscribes?: object;
  /** Open jury cases. */
  jury?: number;
}

type Listener = (counts: Counts) => void;

export class NewMaterials {
  readonly #platform: Platform;
  storage: Counts = {};
  readonly clbks: { update: Record<string, Listener | null | undefined> } = { update: {} };

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  forget = (): void => void (this.storage = {});

  #notify(): void {
    for (const listener of Object.values(this.clbks.update)) listener?.(this.storage);
  }

  update = (summary: BlockSummary): void => {
    const { app, sdk } = this.#platform;
    const { key } = app.localization;
    const { sharesLang, contentsLang } = summary;
    const sub = Number(summary.sharesSubscr) || 0;
    const [share, video, article] = ["share", "video", "article"].map(
      (kind) => Number(contentsLang?.[kind]?.[key]) || 0,
    );
    const common = Number(sharesLang?.[key]) || share + video;
    const counts = { sub, video, article, common, index_sub: sub, index: common };
    for (const [kind, count] of Object.entries(counts)) this.storage[kind] = (this.storage[kind] ?? 0) + count;
    if ("jury" in summary) this.storage.jury = Number(summary.jury) || 0;
    this.#notify();
    sdk.sharesObserver.newmaterials(counts);
  };

  clear = (): void => {
    this.storage = {};
    this.#notify();
  };

  see = (kind: string): void => {
    this.storage[kind] = 0;
    this.#notify();
  };
}
