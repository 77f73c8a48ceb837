/** What each kind of record pays, to whom, and how it is treated on its way. */
import type { Comment, ContentBoost, Donation, Share, Transaction, UpvoteShare } from "../records/index.ts";
import type { Account } from "./account.ts";
import type { Action } from "./action.ts";
import { page } from "./page.ts";

/** An address and an amount in coins. */
export type Payment = Donation;

export interface KindRules {
  /** Lower goes first. */
  priority?: number;
  /** The coins that leave the account. */
  amount?(action: Action): number;
  /** Who is paid. With this rule the change is never split. */
  destination?(action: Action, account: Account): Payment[];
  /** The only addresses whose outputs are spent; the first gets the change. */
  addresses?(action: Action, account: Account): string[];
  /** "include" takes the fee out of the amounts. */
  feemode?(action: Action, account: Account): string;
  /** Whether the fee follows from the size; else it is one unit. */
  calculateFee?(action: Action): boolean;
  /** The amount is paid to nobody. */
  burn?: boolean;
  /** The text in a transaction without a record. */
  opreturn?(action: Action, account: Account): string | undefined;
  donotexport?: boolean;
  validation?(action: Action): boolean;
  /** Unix seconds before which the transaction must not be mined, or 0. */
  delayedNtime?(action: Action): number;
  /** Whether a queued action of the kind stays when a new one arrives. */
  collision?(added: Action, queued: Action): boolean;
  /** A record that is on its way already is not queued a second time. */
  once?: boolean;
  /**
   * Coins for people. It costs exactly what was agreed, and goes out at once or never: what has not left within a minute is
   * given up, and a transaction whose answer was lost is looked for, never replaced, since both could arrive. Other kinds that
   * spend coins may go out later, but with the same transaction: see `lostAnswers.ts`.
   */
  isPayment?: boolean;
  /** The account need not be registered. */
  sendWithNullStatus?: boolean;
  /** When the nodes have lost the transaction: ask the user, or send it again. */
  rejectedAsk?: boolean;
  sendAgain?: boolean;
  /** Further node codes that the queue handles. */
  attentionIfReJectCodes?: number[];
  /** Told when the transaction is confirmed or lost. */
  change?(action: Action, account: Account): void;
  /** Completed actions stay in storage. */
  keep?: unknown;
}

/** An action is looked up by its record's type, so that each rule knows the class. */
const recordOf = <T>(action: Action) => action.object as unknown as T;

const donations = (action: Action): Payment[] => {
  const comment = recordOf<Comment>(action);
  return comment.typeop() === "comment" ? [...comment.donate.v] : [];
};

const sum = (payments: Payment[]) => payments.reduce((total, { amount }) => total + Number(amount), 0);

const objects: Record<string, KindRules> = {
  transaction: {
    isPayment: true,
    sendWithNullStatus: true,
    calculateFee: () => true,
    rejectedAsk: true,
    donotexport: true,
    amount: (action) => sum(recordOf<Transaction>(action).reciever.v),
    validation: (action) => recordOf<Transaction>(action).reciever.v.length > 0,
    destination: (action) => [...recordOf<Transaction>(action).reciever.v],
    opreturn: (action) => recordOf<Transaction>(action).message.v,
    addresses: (action) => [...recordOf<Transaction>(action).source.v],
    feemode: (action) => recordOf<Transaction>(action).feemode.v,
  },
  userInfo: {
    priority: 1,
    sendAgain: true,
    sendWithNullStatus: true,
    attentionIfReJectCodes: [18],
    once: true,
    collision: () => false,
    change(action, account) {
      if (action.completed) account.setStatus(true);
    },
  },
  share: {
    priority: 2,
    rejectedAsk: true,
    delayedNtime(action) {
      const time = Number(recordOf<Share>(action).settings.t) || 0;
      return time > 1 ? time : 0;
    },
  },
  comment: {
    rejectedAsk: true,
    destination: donations,
    amount: (action) => sum(donations(action)),
    calculateFee: (action) => donations(action).length > 0,
    collision(added, queued) {
      const [a, b] = [recordOf<Comment>(added), recordOf<Comment>(queued)];
      const isSameEdit = a.typeop() === "commentEdit" && b.typeop() === "commentEdit" && a.id === b.id;
      return !isSameEdit;
    },
  },
  /** Each repeats all settings: one that waits would bring old ones back. */
  accSet: { collision: () => false },
  upvoteShare: {
    collision: (added, queued) => recordOf<UpvoteShare>(added).share.v !== recordOf<UpvoteShare>(queued).share.v,
  },
  contentBoost: {
    rejectedAsk: true,
    amount: (action) => Number(recordOf<ContentBoost>(action).amount.v),
    destination: () => [],
    burn: true,
  },
  miniapp: {
    rejectedAsk: true,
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
  /** Coins; the least sum of the inputs, where there is as much. */
  dustValue: 0.000007,
  /** Below this many usable outputs the change is split; above the other several are joined. */
  optimizeUnspentsMin: 80,
  optimizeUnspentsMax: 300,
  objects,
};
