/** The barter marketplace that runs on the same chain: its accounts and their offers. */
import type { ChainRecord } from "./chainRecord";
import { signedInAddress } from "./page";

abstract class MarketRecord {
  /** The owner. */
  address = "";
  tags: unknown[] = [];
  geohash = "";
  safeDeal: object = {};

  /** The stored form has all values under their own names. */
  import(form: any): void {
    const names = Object.keys(this).filter((name) => name !== "type");
    Object.assign(this, Object.fromEntries(names.map((name) => [name, form[name]])));
    this.address ||= signedInAddress() ?? "";
  }
}

/** The location and terms of a trader. */
export class vdlAccount extends MarketRecord implements ChainRecord {
  readonly type = "vdlaccount";
  static = false;
  /** Distance from the location. */
  radius = 0;

  validation(): false {
    return false;
  }

  #terms(): string {
    return JSON.stringify({ a: this.tags, g: this.geohash, s: this.static, r: this.radius, d: this.safeDeal });
  }

  serialize(): string {
    return this.address + this.#terms();
  }

  export(stored?: boolean): object {
    return stored ? { ...this } : { s1: this.address, p: { s4: this.#terms() } };
  }
}

const REQUIRED = [
  "address",
  "language",
  "caption",
  "description",
  "tag",
  "tags",
  "condition",
  "images",
  "geohash",
] as const;

/** An offer. With the `hash` of an earlier one, an edit of it. */
export class vdlOffer extends MarketRecord implements ChainRecord {
  readonly type = "vdloffer";
  hash: string | null = null;
  language = "";
  caption = "";
  description = "";
  /** The category. */
  tag = "";
  condition: unknown[] = [];
  images: string[] = [];
  video = "";
  currencyPrice: object = {};
  delivery: object = {};
  videoSettings: object = {};
  price = 0;
  published = "published";

  validation(): string | false {
    return REQUIRED.find((name) => !this[name]) ?? (this.price > -1 ? false : "price");
  }

  /** The form for the node, without address and hash. The hash covers its texts in this order. */
  #content() {
    const { tag, tags, condition, published, currencyPrice, delivery, videoSettings, safeDeal } = this;
    const trade = { t: tag, a: tags, c: condition, p: published, f: currencyPrice, d: delivery };
    return {
      s1: this.language,
      s2: this.caption,
      s3: this.description,
      s4: JSON.stringify({ ...trade, v: videoSettings, s: safeDeal }),
      s5: JSON.stringify(this.images),
      s6: this.geohash,
      s7: this.video,
      i1: this.price,
    };
  }

  serialize(): string {
    return [this.address, this.hash, ...Object.values(this.#content())].join("");
  }

  export(stored?: boolean): object {
    if (stored) return { ...this, hash: this.hash || null };
    return { s1: this.address, ...(this.hash && { s2: this.hash }), p: this.#content() };
  }

  override import(form: any): void {
    super.import(form);
    this.hash ||= null;
  }
}
