/** The user's own ratings, and the posts that can be rated. */
import type { Api } from "../node/index.ts";
import { UpvoteShare } from "../records/index.ts";
import { nodeMethods } from "./nodeMethods.ts";

export interface SdkApp {
  user: { address: { value: string | null } };
}

export interface RateablePost {
  txid: string;
  address: string;
  /** The user's own rating. */
  myVal?: number;
  /** The record of a rating, or nothing when the user has rated the post already. */
  upvote(value: number): UpvoteShare | null;
}

export class Ratings {
  readonly #api: Pick<Api, "rpc">;
  readonly #app: SdkApp;
  readonly #posts = new Map<string, RateablePost>();

  constructor(api: Pick<Api, "rpc">, app: SdkApp) {
    this.#api = api;
    this.#app = app;
  }

  get = (txid: string): RateablePost | undefined => this.#posts.get(txid);

  /** By the id of the post or comment; what the user has not rated is missing. */
  async own(postIds: string[], commentIds: string[] = []): Promise<Record<string, { value: number }>> {
    const address = this.#app.user.address.value;
    if (!address) return {};
    const answer: { posttxid?: string; commentid?: string; value: number }[] = await this.#api.rpc(
      nodeMethods.ownRatings,
      [address, postIds, commentIds],
    );
    return Object.fromEntries(answer.map(({ posttxid, commentid, value }) => [posttxid ?? commentid, { value }]));
  }

  async loadPosts(txids: string[]): Promise<void> {
    const [posts, own] = await Promise.all([this.#api.rpc(nodeMethods.posts, [txids]), this.own(txids)]);
    for (const { txid, address } of posts as RateablePost[]) {
      const myVal = own[txid]?.value;
      this.#posts.set(txid, { txid, address, myVal, upvote: (value) => (myVal ? null : rating(txid, address, value)) });
    }
  }
}

function rating(txid: string, author: string, value: number): UpvoteShare {
  const record = new UpvoteShare();
  record.share.set(txid);
  record.address.set(author);
  record.value.set(value);
  return record;
}
