/** Coins for another person. They go through the queue of chain actions, which alone spends the account's coins. */
import { withTimeout } from "#shared/lib/async/timeout";
import { legacy, type Action, type Actions, type TransferCard } from "#entities/platform/legacy";
import { tryExclusive } from "#entities/platform/queue/tabLocks";
import { toUnits, UNITS_PER_COIN } from "./amounts";

/** Who pays the network's fee: the sender on top of the amount, or the receiver out of it. */
export type FeeMode = "exclude" | "include";

/** What a transfer will cost, in units. It is sent for exactly that or not at all. */
export interface TransferOffer {
  from: string;
  to: string;
  /** What arrives. */
  delivered: number;
  fee: number;
}

export interface Transfer {
  id: string;
  to: string;
  /** Units, without the fee. */
  amount: number;
  /** By its sender. */
  isCalledOff: boolean;
}

export interface OpenTransfer extends Transfer {
  /** A node may have it. */
  hasLeft: boolean;
  /** Refused or called off: its coins are being sent back. */
  isRefunding: boolean;
}

export interface FailedTransfer extends Transfer {
  /** The sender knows of it. */
  settle(): void;
}

export interface SentTransfer extends Transfer {
  txId: string;
  card: TransferCard;
  /** The receiver knows of it. */
  settle(): void;
}

/** With silent nodes it takes minutes to find out what there is to spend. */
const SIGN_WITHIN_MS = 20_000;

function transferRecord({ from, to }: Pick<TransferOffer, "from" | "to">, units: number, feeMode: FeeMode) {
  const record = new legacy.Transaction!();
  record.source.set([from]);
  record.reciever.set([{ address: to, amount: units / UNITS_PER_COIN }]);
  record.feemode.set(feeMode);
  return record;
}

export async function planTransfer(
  queue: Actions,
  people: Pick<TransferOffer, "from" | "to">,
  units: number,
  feeMode: FeeMode,
): Promise<TransferOffer> {
  legacy.bitcoin!.address.toOutputScript(people.to); // throws for an address with a slip
  const record = transferRecord(people, units, feeMode);
  const { outputs, fee } = await queue.addAccount(people.from).prepareAction(record).planPayment();
  return { ...people, delivered: toUnits(outputs[0].amount), fee: toUnits(fee) };
}

/**
 * True when the coins are on their way; false when nobody can tell yet. Throws the reason when they are not. Of two tabs
 * that begin at the same moment one is refused: what the other has begun would reach it too late.
 */
export const sendTransfer = (queue: Actions, offer: TransferOffer, card: TransferCard): Promise<boolean> =>
  tryExclusive(`transfer from ${offer.from}`, "actions_stillOpen", () => sendAlone(queue, offer, card));

async function sendAlone(queue: Actions, offer: TransferOffer, card: TransferCard): Promise<boolean> {
  queue.readOtherTabs();
  if (openTransfer(queue, offer.from)) throw "actions_stillOpen";
  const record = transferRecord(offer, offer.delivered, "exclude");
  const action = queue.addAction(offer.from, record, null, { calculateFee: offer.fee / UNITS_PER_COIN, card });
  const sending = action.processingWithIteractions(true).catch(() => {}); // the action tells
  await withTimeout(sending, SIGN_WITHIN_MS, "signing").catch(() => {
    if (action.txid) return sending;
    action.reject("actions_rejectedByTime"); // it is not signed any more
    action.announce();
  });
  const { rejected, transaction, stage } = action;
  if (rejected && stage !== "refunding" && !LOST.includes(rejected)) throw rejected;
  return Boolean(transaction && !rejected);
}

const transfersOf = (queue: Actions, address: string, filter: (action: Action) => boolean) =>
  queue.getAccounts()[address]?.getActions("transaction", (action) => action.isTransfer && filter(action)) ?? [];

function describe(action: Action): Transfer {
  const isCalledOff = Boolean(action.settings.isCalledOff);
  const [{ address: to, amount }] = (action.object as InstanceType<NonNullable<typeof legacy.Transaction>>).reciever.v;
  return { id: action.id, to, amount: toUnits(amount), isCalledOff };
}

/** The transfer of which it is not known whether it went out. Until that is known there must be no other. */
export function openTransfer(queue: Actions, address: string): OpenTransfer | null {
  const isOpen = ({ stage }: Action) => ["queued", "signed", "refunding"].includes(stage);
  const [open] = transfersOf(queue, address, isOpen);
  return open ? { ...describe(open), hasLeft: Boolean(open.txid), isRefunding: open.stage === "refunding" } : null;
}

/** How a transfer ends after its sender was told that it went out, or that nobody knows. */
const LOST: unknown[] = ["actions_rejectedByUser", "actions_rejectedFromNodes_ignore"];

/** One that can't arrive any more, until its sender knows that. */
export function failedTransfer(queue: Actions, address: string): FailedTransfer | null {
  const isLost = ({ rejected, stage }: Action) => LOST.includes(rejected) && stage !== "refunding";
  const lost = transfersOf(queue, address, isLost).at(-1);
  if (!lost) return null;
  const settle = () => {
    lost.reject("actions_rejected");
    lost.announce();
  };
  return { ...describe(lost), settle };
}

/** Those that went out while their receivers don't know it yet. */
export function unannouncedTransfers(queue: Actions, address: string): SentTransfer[] {
  const isUntold = ({ transaction, rejected, settings }: Action) => Boolean(transaction && !rejected && settings.card);
  const untold = transfersOf(queue, address, isUntold);
  return untold.map((action) => {
    const settle = () => {
      delete action.settings.card;
      action.save();
    };
    return { ...describe(action), txId: action.transaction!, card: action.settings.card!, settle };
  });
}
