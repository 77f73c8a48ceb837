import type { Platform } from "../../platform";

/** The ratings of a post. */
export class PostScores {
  readonly #platform: Platform;
  storage = {};

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  /** On errors, the error is the first argument. */
  get = (txid: string, done: (ratings: any, error?: null) => void): void => {
    const { postScores } = this.#platform.app.hsdk;
    void postScores.load(txid).then(
      (ratings) => done(postScores.tempAdd(ratings, txid)),
      (error: unknown) => done(error, null),
    );
  };
}
