import { loadScript } from "../../../../src/shared/lib/loadScript.ts";
import type { Platform } from "../../platform.ts";

type Texts = Record<string, unknown>;

/** The texts of the help pages, by language. They are a script of the site. */
export class FaqLanguages {
  readonly #platform: Platform;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  get = (done: (texts: Texts) => void): void => {
    const failed = (error: unknown) => console.warn("[corvel] no help texts:", error);
    void loadScript("js/faq")
      .catch(failed)
      .then(() => {
        const { FAQLANGS } = globalThis as { FAQLANGS?: (app: object) => Texts };
        done(FAQLANGS?.(this.#platform.app) ?? {});
      });
  };
}
