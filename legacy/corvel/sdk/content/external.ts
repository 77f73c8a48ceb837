import type { Platform } from "../../platform";
import { expandLink, readLink, type ExternalLink } from "./payments/readLink";

/** Reads links from other sites, which ask for a payment, a sign-in or a post. */
export class ExternalLinks {
  readonly #platform: Platform;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  expandLink = expandLink;

  /** Throws a code for an invalid or unsafe link. */
  getFromHash = (hash: string): ExternalLink => readLink(hash);

  type = (hash: string): string => readLink(hash).action;

  getObjectFromHash = (hash: string): unknown => {
    const payment = readLink(hash);
    return payment.action === "pay" ? this.#platform.sdk.payments.make?.({ payment }) : undefined;
  };
}
