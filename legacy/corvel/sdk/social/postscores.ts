import type { Platform } from "../../platform";

/** Who has rated a post, and how. */
export class PostScores {
  readonly #platform: Platform;
  storage = {};

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  /** After a failure the error comes first. */
  get = (txid: string, done: (ratings: any, error?: null) => void): void => {
    const { postScores } = this.#platform.app.hsdk;
    void postScores.load(txid).then(
      (ratings) => done(postScores.tempAdd(ratings, txid)),
      (error: unknown) => done(error, null),
    );
  };
}
