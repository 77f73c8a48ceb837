import type { Platform } from "../../platform";
import { expandLink, readLink, type ExternalLink } from "./payments/readLink";

/** What links from other sites ask for. */
export class ExternalLinks {
  readonly #platform: Platform;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  expandLink = expandLink;

  /** Throws a code for a link that must not be followed. */
  getFromHash = (hash: string): ExternalLink => readLink(hash);

  type = (hash: string): string => readLink(hash).action;

  getObjectFromHash = (hash: string): unknown => {
    const payment = readLink(hash);
    return payment.action === "pay" ? this.#platform.sdk.payments.make?.({ payment }) : undefined;
  };
}
