/**
 * Checks on the chain whether the transfers in messages were paid. The transactions are requested one after the other, the
 * newest first, and repeatedly until they are mined.
 */
import { liveQuery, type Subscription } from "dexie";
import { isDeletedMessage } from "#entities/chat/db/index";
import type { ChatDbKit } from "#entities/chat/kit/index";
import { serverNow } from "#entities/chat/matrix/index";
import type { LocalMessage, TransferInfo } from "#entities/chat/types";
import { UNITS_PER_COIN, type PaidTransaction } from "#entities/platform/wallet/index";
import { onNetworkChange } from "#shared/lib/page/connectivity";
import { runAsLeader } from "#shared/lib/async/leaderElection";
import { Timers } from "#shared/lib/async/timers";

type Kit = Pick<ChatDbKit, "db" | "messages" | "eventWriter">;

const FIRST_DELAY_MS = 5000;
/** About the time between two blocks. */
const MAX_DELAY_MS = 60_000;
/** The longest delay between two look-ups of a transaction that no node knows. */
const MAX_MISSING_DELAY_MS = 3_600_000;
/** A new transaction needs this time to reach all nodes. */
const PROPAGATION_MS = 2 * 60_000;
/**
 * The sending device broadcasts a transaction again during this time. Until then a missing payment is not reported, so that
 * nobody pays twice.
 */
const REBROADCAST_PERIOD_MS = 30 * 24 * 3_600_000;
/**
 * A message may be sent this long after its payment. With an older payment it could claim coins that were paid for
 * something else.
 */
const MAX_MESSAGE_DELAY_MS = 7 * 24 * 3_600_000;
/** Older transfers follow once some of these are settled. */
const MAX_FOLLOWED = 100;
/** Older clients send the amount without subtracting the fee that the receiver pays. */
const MAX_FEE = 0.0999 * UNITS_PER_COIN;

export interface Sender {
  /** The message was sent by this account. */
  isOwn: boolean;
  /** The only possible receiver, in a chat of two. */
  payee?: string;
}

/** What the chain says about the transfer in a message. `TransferInfo` explains the values of `proof`. */
export function checkTransferClaim(
  { transferInfo, timestamp }: Pick<LocalMessage, "transferInfo" | "timestamp">,
  found: PaidTransaction | "unclear" | null,
  { isOwn, payee }: Sender,
): Partial<TransferInfo> {
  const { from, to, amount } = transferInfo!;
  const age = serverNow() - timestamp;
  if (!found || found === "unclear") {
    if (age <= PROPAGATION_MS) return {};
    const mayBeBroadcastAgain = isOwn && age < REBROADCAST_PERIOD_MS;
    return { proof: found === "unclear" || mayBeBroadcastAgain ? undefined : "missing" };
  }
  const paid = found.paidTo(to);
  const units = Math.round(amount * UNITS_PER_COIN);
  // earlier versions stored some large amounts in the smallest unit
  const claimed = amount > 1000 && units > paid + MAX_FEE ? amount : units;
  const isPaid = to !== from && paid > 0 && claimed > 0 && claimed <= paid + MAX_FEE;
  if (!found.payers.includes(from) || !isPaid || (payee && to !== payee)) return { proof: "missing" };
  if (!isOwn && timestamp - found.signedAt > MAX_MESSAGE_DELAY_MS) return { proof: undefined };
  const proofBeforeMining = found.hasQuorum || isOwn ? "seen" : "told";
  const proof = found.isMined ? "mined" : proofBeforeMining;
  return { proof, amount: Math.min(claimed, paid) / UNITS_PER_COIN };
}

interface OpenTransfer {
  txId: string;
  /** Changes when another message refers to the same transaction. */
  key: string;
}

/** Transactions that are not mined yet, or have an unchecked message. */
function openTransfersIn(rows: readonly LocalMessage[]): OpenTransfer[] {
  const byTxId = new Map<string, LocalMessage[]>();
  for (const row of rows) {
    const { txId } = row.transferInfo!;
    const ofSameTransaction = byTxId.get(txId);
    if (ofSameTransaction) ofSameTransaction.push(row);
    else byTxId.set(txId, [row]);
  }
  const isOpen = (messages: readonly LocalMessage[]) => {
    const proofs = messages.map(({ transferInfo }) => transferInfo!.proof);
    return !messages.every(isDeletedMessage) && (proofs.includes(undefined) || !proofs.includes("mined"));
  };
  return [...byTxId]
    .filter(([, messages]) => isOpen(messages))
    .map(([txId, { length }]) => ({ txId, key: `${txId}:${length}` }))
    .slice(0, MAX_FOLLOWED);
}

/** Returns a function that stops following. */
export function followTransfers(
  { db, messages, eventWriter }: Kit,
  find: (txId: string) => Promise<PaidTransaction | "unclear" | null>,
  senderOf: (message: LocalMessage) => Sender,
): () => void {
  const timers = new Timers();
  let open: OpenTransfer[] = [];
  let isWorking = false;
  let isEnded = false;
  /** Time of the next request for each transaction, in the page's own time, and the last delay, which is doubled. */
  const delays = new Map<string, { until: number; ms: number }>();
  const dueAt = ({ key }: OpenTransfer) => delays.get(key)?.until ?? 0;

  async function check({ txId, key }: OpenTransfer): Promise<void> {
    let maxDelay = MAX_DELAY_MS;
    let isMined = false;
    try {
      const found = await find(txId);
      if (isEnded) return;
      if (!found) maxDelay = MAX_MISSING_DELAY_MS;
      await eventWriter.writeTransferProof(txId, (row) => checkTransferClaim(row, found, senderOf(row)));
      isMined = found !== "unclear" && !!found?.isMined;
    } catch (error) {
      if (!isEnded) console.warn("[wallet] transfer not checked:", error);
    }
    const lastMs = delays.get(key)?.ms;
    const ms = isMined ? Infinity : Math.min(lastMs ? 2 * lastMs : FIRST_DELAY_MS, maxDelay);
    delays.set(key, { until: performance.now() + ms, ms });
  }

  async function work(): Promise<void> {
    if (isWorking) return;
    isWorking = true;
    const findDue = () => open.find((transfer) => dueAt(transfer) <= performance.now());
    for (let next = findDue(); next && !isEnded; next = findDue()) await check(next);
    isWorking = false;
    const soonest = Math.min(...open.map(dueAt));
    if (soonest < Infinity) timers.start("next", soonest - performance.now(), () => void work());
  }

  let subscription: Subscription | undefined;
  function start(): void {
    subscription = liveQuery(() => messages.getTransfers()).subscribe({
      next(transfers) {
        open = openTransfersIn(transfers);
        void work();
      },
      error: (error) => isEnded || console.warn("[wallet] transfers not followed:", error),
    });
  }
  function stop(): void {
    subscription?.unsubscribe();
    timers.clearAll();
    open = [];
  }
  const resign = runAsLeader(`transfers in ${db.name}`, start, { stop });
  const stopNetworkEvents = onNetworkChange(({ connected }) => {
    if (!connected) return;
    delays.clear();
    void work();
  });
  return () => {
    isEnded = true;
    resign();
    stopNetworkEvents();
    stop();
    timers.end();
  };
}
