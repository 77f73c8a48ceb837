/** The client SDK: profiles, own ratings, and posts to rate, loaded through the node client. */
import type { Api } from "../node/index.ts";
import { UpvoteShare } from "../records/index.ts";
import { Profiles } from "./profiles.ts";
import { ownRatings } from "./ratings.ts";

export type { RawProfile } from "./profiles.ts";
export type { KnownRating } from "./ratings.ts";

interface SdkApp {
  user: { address: { value: string | null } };
}

interface RateablePost {
  /** The record of a rating, or nothing when the user has rated the post already. */
  upvote(value: number): UpvoteShare | null;
}

function rating(txid: string, value: number): UpvoteShare {
  const record = new UpvoteShare();
  record.share.set(txid);
  record.value.set(value);
  return record;
}

export class hSDK {
  readonly userInfo: Profiles;
  readonly myScore: { load(postIds: string[], commentIds?: string[]): ReturnType<typeof ownRatings> };
  readonly #posts = new Map<string, RateablePost>();

  constructor({ api, app }: { api: Api; app: SdkApp; actions?: unknown }) {
    const me = () => app.user.address.value;
    this.userInfo = new Profiles(api, me);
    this.myScore = { load: (...ids) => ownRatings(api, me(), ...ids) };
  }

  readonly share = { get: (txid: string) => this.#posts.get(txid) };

  readonly node = {
    shares: {
      /** Calls back when the posts can be rated: who wrote them is found out as a rating is signed. */
      getbyid: async (txids: string[], done: () => void): Promise<void> => {
        const own = await this.myScore.load(txids);
        for (const txid of txids)
          this.#posts.set(txid, {
            upvote: (value) => (own[txid] && !own[txid].unconfirmed ? null : rating(txid, value)),
          });
        done();
      },
    },
  };
}
