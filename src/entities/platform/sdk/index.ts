/** The client SDK: profiles, own ratings, and posts to rate, loaded through the node client. */
import type { Api } from "../node/index.ts";
import { Profiles } from "./profiles.ts";
import { Ratings, type SdkApp } from "./ratings.ts";

export type { RawProfile } from "./profiles.ts";

export class hSDK {
  readonly userInfo: Profiles;
  readonly #ratings: Ratings;

  constructor({ api, app }: { api: Api; app: SdkApp; actions?: unknown }) {
    this.userInfo = new Profiles(api, () => app.user.address.value);
    this.#ratings = new Ratings(api, app);
  }

  readonly myScore = {
    load: (postIds: string[], commentIds?: string[], _update?: boolean) => this.#ratings.own(postIds, commentIds),
  };

  readonly share = { get: (txid: string) => this.#ratings.get(txid) };

  readonly node = {
    shares: {
      /** Calls back when the loading has ended; `share.get` then tells whether the post is there. */
      getbyid: async (txids: string[], done: () => void): Promise<void> => {
        await this.#ratings.loadPosts(txids).catch((error) => console.warn("[hsdk] posts not loaded:", error));
        done();
      },
    },
  };
}
