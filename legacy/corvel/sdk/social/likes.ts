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

  /** Of the posts and the last comments on them. The client SDK has them then. */
  get = (txids: string[], done?: () => void): void => {
    const { hsdk, user } = this.#platform.app;
    const comments = txids.flatMap((txid) => hsdk.share.get(txid)?.lastComment ?? []);
    user.isState((isSignedIn) => {
      if (!isSignedIn) return done?.();
      const failed = (error: unknown) => console.warn("[corvel] own ratings not loaded:", error);
      void hsdk.myScore
        .load(txids, comments)
        .catch(failed)
        .then(done && (() => done()));
    });
  };
}
