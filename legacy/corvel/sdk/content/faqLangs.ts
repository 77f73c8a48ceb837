import { loadScript } from "#shared/lib/loading/loadScript";
import type { Platform } from "../../platform";

type Texts = Record<string, unknown>;

/** Texts of the help pages by language. A script of the site contains them. */
export class FaqLanguages {
  readonly #platform: Platform;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  get = (done: (texts: Texts) => void): void => {
    void loadScript("js/faq")
      .then(() => (globalThis as { FAQLANGS?: (app: object) => Texts }).FAQLANGS?.(this.#platform.app))
      .catch((error: unknown) => console.warn("[corvel] no help texts:", error))
      .then((texts) => done(texts ?? {}));
  };
}
