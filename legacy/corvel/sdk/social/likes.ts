import type { Platform } from "../../platform";

/** The signed-in user's own ratings. */
export class Likes {
  readonly #platform: Platform;
  storage = {};
  who = {};

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  forget = (): void => void (this.who = {});

  /** Loads the user's ratings of the posts and their last comments into the client SDK. */
  get = (txids: string[], done?: () => void): void => {
    const { hsdk, user } = this.#platform.app;
    const comments = txids.flatMap((txid) => hsdk.share.get(txid)?.lastComment ?? []);
    user.isState((isSignedIn) => {
      if (!isSignedIn) return done?.();
      const logError = (error: unknown) => console.warn("[corvel] own ratings not loaded:", error);
      void hsdk.myScore
        .load(txids, comments)
        .catch(logError)
        .then(done && (() => done()));
    });
  };
}
