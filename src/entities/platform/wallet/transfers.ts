/**
 * Transfers of coins to other people. The action queue sends them, since nothing else may spend the account's outputs.
 */
import { withTimeout } from "#shared/lib/async/timeout";
import { legacy, type Action, type Actions, type TransferMessage } from "#entities/platform/legacy";
import { tryExclusive } from "#entities/platform/queue/tabLocks";
import { toUnits, UNITS_PER_COIN } from "./amounts";

/** Whether the fee is added to the amount, or taken out of it. */
export type FeeMode = "exclude" | "include";

/** What a transfer will cost, in units. It is sent at exactly that cost or not at all. */
export interface TransferOffer {
  from: string;
  to: string;
  /** What the receiver gets. */
  delivered: number;
  fee: number;
}

export interface Transfer {
  id: string;
  to: string;
  /** Units, without the fee. */
  amount: number;
  /** The sender has cancelled it. */
  isCancelled: boolean;
}

export interface OpenTransfer extends Transfer {
  /** The transfer is signed, so a node may have it. */
  wasBroadcast: boolean;
  /** The transfer was refused or cancelled, and its refund is on the way. */
  isRefunding: boolean;
}

export interface FailedTransfer extends Transfer {
  /** Called once the sender has been informed. */
  acknowledge(): void;
}

export interface SentTransfer extends Transfer {
  txId: string;
  message: TransferMessage;
  /** Called once the receiver has been informed. */
  acknowledge(): void;
}

/** When nodes don't respond, it may take minutes to find out what can be spent. */
const SIGN_TIMEOUT_MS = 20_000;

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
  legacy.bitcoin!.address.toOutputScript(people.to); // throws for an invalid address
  const record = transferRecord(people, units, feeMode);
  const { outputs, fee } = await queue.addAccount(people.from).prepareAction(record).planPayment();
  return { ...people, delivered: toUnits(outputs[0].amount), fee: toUnits(fee) };
}

/**
 * Returns true once a node has the transfer, and false while that is unknown. Throws the reason when it fails. When two
 * tabs start a transfer at the same moment, one is refused.
 */
export const sendTransfer = (queue: Actions, offer: TransferOffer, message: TransferMessage): Promise<boolean> =>
  tryExclusive(`transfer from ${offer.from}`, "actions_stillOpen", () => sendExclusive(queue, offer, message));

async function sendExclusive(queue: Actions, offer: TransferOffer, message: TransferMessage): Promise<boolean> {
  queue.readOtherTabs();
  if (openTransfer(queue, offer.from)) throw "actions_stillOpen";
  const record = transferRecord(offer, offer.delivered, "exclude");
  const action = queue.addAction(offer.from, record, null, { calculateFee: offer.fee / UNITS_PER_COIN, card: message });
  const sending = action.processingWithIteractions(true).catch(() => {}); // the action keeps the reason
  await withTimeout(sending, SIGN_TIMEOUT_MS, "signing").catch(() => {
    if (action.txid) return sending;
    action.reject("actions_rejectedByTime"); // so that it is not signed later
    action.announce();
  });
  const { rejected, transaction, stage } = action;
  if (rejected && stage !== "refunding" && !FAILED_LATE.includes(rejected)) throw rejected;
  return Boolean(transaction && !rejected);
}

const transfersOf = (queue: Actions, address: string, filter: (action: Action) => boolean) =>
  queue.getAccounts()[address]?.getActions("transaction", (action) => action.isTransfer && filter(action)) ?? [];

function describe(action: Action): Transfer {
  const isCancelled = Boolean(action.settings.isCalledOff);
  const [{ address: to, amount }] = (action.object as InstanceType<NonNullable<typeof legacy.Transaction>>).reciever.v;
  return { id: action.id, to, amount: toUnits(amount), isCancelled };
}

/** The transfer that may or may not be mined. There must be no other until that is known. */
export function openTransfer(queue: Actions, address: string): OpenTransfer | null {
  const isOpen = ({ stage }: Action) => ["queued", "signed", "refunding"].includes(stage);
  const [open] = transfersOf(queue, address, isOpen);
  return open ? { ...describe(open), wasBroadcast: Boolean(open.txid), isRefunding: open.stage === "refunding" } : null;
}

/** Codes of transfers that failed after the sender was told that they are sent or pending. */
const FAILED_LATE: unknown[] = ["actions_rejectedByUser", "actions_rejectedFromNodes_ignore"];

/** The last transfer that can't be mined any more, until its sender has been informed. */
export function failedTransfer(queue: Actions, address: string): FailedTransfer | null {
  const isFailed = ({ rejected, stage }: Action) => FAILED_LATE.includes(rejected) && stage !== "refunding";
  const failed = transfersOf(queue, address, isFailed).at(-1);
  if (!failed) return null;
  const acknowledge = () => {
    failed.reject("actions_rejected"); // this code is not in `FAILED_LATE`, so the transfer isn't reported again
    failed.announce();
  };
  return { ...describe(failed), acknowledge };
}

/** Transfers that a node has, while their receivers have not been informed yet. */
export function unannouncedTransfers(queue: Actions, address: string): SentTransfer[] {
  const isUnannounced = ({ transaction, rejected, settings }: Action) =>
    Boolean(transaction && !rejected && settings.card);
  const unannounced = transfersOf(queue, address, isUnannounced);
  return unannounced.map((action) => {
    const acknowledge = () => {
      delete action.settings.card;
      action.save();
    };
    return { ...describe(action), txId: action.transaction!, message: action.settings.card!, acknowledge };
  });
}
