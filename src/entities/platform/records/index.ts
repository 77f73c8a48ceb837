/** The kinds of chain records, and the registry by which the queue restores them. */
import type { ChainRecord } from "./chainRecord.ts";
import { Collection } from "./collection.ts";
import { Comment } from "./comment.ts";
import { displays } from "./displays.ts";
import { vdlAccount, vdlOffer } from "./marketplace.ts";
import { Miniapp } from "./miniapp.ts";
import { Remove } from "./remove.ts";
import { Settings } from "./settings.ts";
import { Share } from "./share.ts";
import * as small from "./smallRecords.ts";
import { Transaction } from "./transfer.ts";
import { UserInfo } from "./userInfo.ts";

export type { ChainRecord } from "./chainRecord.ts";
export type { Donation } from "./comment.ts";
export { Collection, Comment, Miniapp, Remove, Settings, Share, Transaction, UserInfo, vdlAccount, vdlOffer };
export * from "./smallRecords.ts";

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
