/** The kinds of chain records, and the registry by which the queue restores them. */
import type { ChainRecord } from "./chainRecord";
import { Collection } from "./collection";
import { Comment } from "./comment";
import { displays } from "./displays";
import { vdlAccount, vdlOffer } from "./marketplace";
import { Miniapp } from "./miniapp";
import { Remove } from "./remove";
import { Settings } from "./settings";
import { Share } from "./share";
import * as small from "./smallRecords";
import { Transaction } from "./transfer";
import { UserInfo } from "./userInfo";

export type { ChainRecord } from "./chainRecord";
export type { Donation } from "./comment";
export { Collection, Comment, Miniapp, Remove, Settings, Share, Transaction, UserInfo, vdlAccount, vdlOffer };
export * from "./smallRecords";

export interface Kits {
  /** Record classes by type. */
  c: Record<string, new () => ChainRecord>;
  ini: Record<string, never>;
  /** Display classes by type. The older client adds them: see legacy/kit.ts. */
  alias: typeof displays;
}

export const kits: Kits = {
  c: {
    userInfo: UserInfo,
    comment: Comment,
    share: Share,
    collection: Collection,
    contentDelete: Remove,
    accSet: Settings,
    miniapp: Miniapp,
    vdlaccount: vdlAccount,
    vdloffer: vdlOffer,
    transaction: Transaction,
    upvoteShare: small.UpvoteShare,
    cScore: small.CommentScore,
    complainShare: small.ComplainShare,
    modFlag: small.ModFlag,
    modVote: small.ModVote,
    subscribe: small.Subscribe,
    subscribePrivate: small.SubscribePrivate,
    unsubscribe: small.Unsubscribe,
    blocking: small.Blocking,
    unblocking: small.Unblocking,
    contentBoost: small.ContentBoost,
    accDel: small.DeleteAccount,
    deleteAccount: small.DeleteAccount,
  },
  ini: {},
  alias: displays,
};

/** A plain reference to a picture, for the forms of the old client. */
export class Img {
  type?: string;
  name?: string;
  app?: unknown;
  refId?: string;

  constructor({ type, name, app, refId }: Img = {}) {
    Object.assign(this, { type, name, app, refId });
  }
}
