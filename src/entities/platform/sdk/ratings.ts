/** The user's own ratings, and the posts that can be rated. */
import type { Api } from "../node/index.ts";
import { askAll, isTold, type Witnesses } from "../node/witnesses.ts";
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

interface OwnRating {
  posttxid?: string;
  commentid?: string;
  value: number;
}
const idOf = ({ posttxid, commentid }: OwnRating) => posttxid ?? commentid!;

/** A second proxy has this time to deny a rating. */
const PATIENCE_MS = 2000;

type RatingApi = Witnesses & { get: Pick<Api["get"], "proxies"> };

export class Ratings {
  readonly #api: RatingApi;
  readonly #app: SdkApp;
  readonly #posts = new Map<string, RateablePost>();

  constructor(api: RatingApi, app: SdkApp) {
    this.#api = api;
    this.#app = app;
  }

  get = (txid: string): RateablePost | undefined => this.#posts.get(txid);

  /**
   * By the id of the post or comment; what the user has not rated is missing. A rating is final, so one proxy alone can't make it up.
   */
  async own(postIds: string[], commentIds: string[] = []): Promise<Record<string, { value: number }>> {
    const address = this.#app.user.address.value;
    if (!address) return {};
    const parameters = [address, postIds, commentIds];
    const told: OwnRating[] = await this.#api.rpc(nodeMethods.ownRatings, parameters);
    const isAlone = !told.length || this.#api.get.proxies().length < 2;
    const answers = isAlone
      ? []
      : await askAll<OwnRating[]>(this.#api, nodeMethods.ownRatings, parameters, PATIENCE_MS);
    const tells = (answer: OwnRating[], id: string) => Array.isArray(answer) && answer.some((one) => idOf(one) === id);
    const isTrue = (rating: OwnRating) => isTold(answers, (answer) => tells(answer, idOf(rating)));
    return Object.fromEntries(told.filter(isTrue).map((rating) => [idOf(rating), { value: rating.value }]));
  }

  async loadPosts(txids: string[]): Promise<void> {
    const [posts, own] = await Promise.all([this.#api.rpc(nodeMethods.posts, [txids]), this.own(txids)]);
    for (const txid of txids) {
      // a node that is behind may not know it yet
      const { address } = (posts as RateablePost[]).find((post) => post.txid === txid) ?? { address: "" };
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
