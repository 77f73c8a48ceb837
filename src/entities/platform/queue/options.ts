/** The rules of the queue for each kind of record: priority, payments, fee, retries. */
import type {
  Comment,
  CommentScore,
  ContentBoost,
  Donation,
  ModFlag,
  Remove,
  Share,
  Transaction,
  UpvoteShare,
} from "#entities/platform/records/index";
import type { Field } from "#entities/platform/records/fields";
import type { Account } from "./account";
import type { Action } from "./action";
import { page } from "./page";

/** An address and an amount in coins. */
export type Output = Donation;

export interface KindRules {
  /** Lower goes first. */
  priority?: number;
  /** The coins that leave the account. */
  amount?(action: Action): number;
  /** The receivers. With this rule there is a single change output. */
  destination?(action: Action, account: Account): Output[];
  /** The only addresses whose outputs are spent; the first gets the change. */
  addresses?(action: Action, account: Account): string[];
  /** "include" takes the fee out of the amounts. */
  feemode?(action: Action, account: Account): string;
  /** Whether the fee follows from the size; else it is one unit. */
  calculateFee?(action: Action): boolean;
  /** The amount is burnt: no output receives it. */
  burn?: boolean;
  /** The text in a transaction without a record. */
  opreturn?(action: Action, account: Account): string | undefined;
  donotexport?: boolean;
  validation?(action: Action): boolean;
  /** Unix seconds before which the transaction must not be mined, or 0. */
  delayedNtime?(action: Action): number;
  /** Names what the record changes. A newer action on the same subject replaces it; an identical one is ignored. */
  subject?(action: Action): string | false | null;
  /** For ratings and complaints: the fields for the content and for its author, who is read from the signature. */
  targetFields?(action: Action): [content: Field<string>, author: Field<string>];
  /** The code with which a node refuses a record that the chain already has. */
  doneCode?: number;
  /** A plain transfer of coins. It costs exactly what was agreed, and is signed within a minute or never. */
  isTransfer?: boolean;
  /** The account need not be registered. */
  sendWithNullStatus?: boolean;
  /** Further node codes that the queue handles. */
  attentionIfReJectCodes?: number[];
  /** Called when the action is completed. */
  change?(action: Action, account: Account): void;
  /** Completed actions stay in storage. */
  keep?: unknown;
}

/** The rules are looked up by the record's type, so each rule knows the class of the record. */
const recordOf = <T>(action: Action) => action.object as unknown as T;

const donations = (action: Action): Output[] => {
  const comment = recordOf<Comment>(action);
  return comment.typeop() === "comment" ? [...comment.donate.v] : [];
};

const edited = (action: Action) => recordOf<Share>(action).aliasid;
const offer = (action: Action) => recordOf<{ hash: string | null }>(action).hash;
const person = (action: Action) => recordOf<UpvoteShare>(action).address.v;
const follows = (doneCode: number): KindRules => ({ subject: (action) => `follow ${person(action)}`, doneCode });
const blocks: KindRules = { subject: (action) => `block ${person(action)}` };

const withTarget = <T>(read: (record: T) => [Field<string>, Field<string>]): Pick<KindRules, "targetFields"> => ({
  targetFields: (action) => read(recordOf<T>(action)),
});

const sum = (payments: Output[]) => payments.reduce((total, { amount }) => total + Number(amount), 0);

const objects: Record<string, KindRules> = {
  transaction: {
    isTransfer: true,
    sendWithNullStatus: true,
    calculateFee: () => true,
    donotexport: true,
    amount: (action) => sum(recordOf<Transaction>(action).reciever.v),
    validation: ({ account, settings, object }) =>
      settings.takesBack
        ? account.getActionById(settings.takesBack)?.stage === "refunding"
        : (object as Transaction).reciever.v.length > 0,
    destination: (action) => [...recordOf<Transaction>(action).reciever.v],
    opreturn: (action) => recordOf<Transaction>(action).message.v,
    addresses: (action) => [...recordOf<Transaction>(action).source.v],
    feemode: (action) => recordOf<Transaction>(action).feemode.v,
  },
  userInfo: {
    priority: 1,
    sendWithNullStatus: true,
    attentionIfReJectCodes: [18],
    subject: () => "profile",
    change(action, account) {
      if (action.completed) account.setStatus(true);
    },
  },
  share: {
    priority: 2,
    subject: edited,
    delayedNtime(action) {
      const time = Number(recordOf<Share>(action).settings.t) || 0;
      return time > 1 ? time : 0;
    },
  },
  collection: { subject: edited },
  contentDelete: { subject: (action) => recordOf<Remove>(action).txidEdit.v },
  comment: {
    subject: (action) => recordOf<Comment>(action).id,
    destination: donations,
    amount: (action) => sum(donations(action)),
    calculateFee: (action) => donations(action).length > 0,
  },
  accSet: { subject: () => "settings" },
  subscribe: follows(8),
  subscribePrivate: follows(8),
  unsubscribe: follows(7),
  blocking: blocks,
  unblocking: blocks,
  upvoteShare: {
    subject: (action) => `rate ${recordOf<UpvoteShare>(action).share.v}`,
    ...withTarget(({ share, address }: UpvoteShare) => [share, address]),
  },
  cScore: withTarget(({ comment, address }: CommentScore) => [comment, address]),
  modFlag: withTarget(({ s2, s3 }: ModFlag) => [s2, s3]),
  contentBoost: {
    amount: (action) => Number(recordOf<ContentBoost>(action).amount.v),
    destination: () => [],
    burn: true,
  },
  vdlaccount: { subject: () => "market" },
  vdloffer: { subject: offer },
  miniapp: {
    subject: offer,
    amount: (action) => (page.testhalvora || recordOf<{ hash?: string }>(action).hash ? 0 : 50),
    destination: () => [],
    burn: true,
  },
  modVote: { keep: 800 },
};

export const ActionOptions = {
  /** Coins; the fee of kinds without a rule for it. */
  pcTxFee: 0.00000001,
  /** Units in a coin. */
  amountC: 100_000_000,
  /** Coins. The inputs of a transaction add up to at least this, unless the account has less. */
  dustValue: 0.000007,
  /** With fewer usable outputs than this, the change is split. */
  optimizeUnspentsMin: 80,
  /** With more usable outputs than this, several are spent at a time, which joins them. */
  optimizeUnspentsMax: 300,
  objects,
};
