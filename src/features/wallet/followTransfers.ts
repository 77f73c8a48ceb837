/**
 * Finds out whether the coins that messages tell of were paid. One transaction is asked for after another, the newest
 * message's first, and again until it stands in a block.
 */
import { liveQuery } from "dexie";
import { isDeletedMessage } from "#entities/chat/db/index";
import type { ChatDbKit } from "#entities/chat/kit/index";
import { serverNow } from "#entities/chat/matrix/index";
import type { LocalMessage, TransferInfo } from "#entities/chat/types";
import { UNITS_PER_COIN, type PaidTransaction } from "#entities/platform/wallet/index";
import { onNetworkChange } from "#shared/lib/page/connectivity";
import { runAsLeader } from "#shared/lib/async/leaderElection";
import { Timers } from "#shared/lib/async/timers";

type Kit = Pick<ChatDbKit, "db" | "messages" | "eventWriter">;

const FIRST_PAUSE_MS = 5000;
/** About as often as blocks come. */
const MAX_DELAY_MS = 60_000;
/** Of what no node knows. */
const LONGEST_PAUSE_FOR_MISSING_MS = 3_600_000;
/** A transaction takes its time to reach all nodes. */
const SPREADS_WITHIN_MS = 2 * 60_000;
/** So long the device that has sent it hands it to the nodes again: who would pay again now might pay twice. */
const ARRIVES_WITHIN_MS = 30 * 24 * 3_600_000;
/** A message may have waited for a connection, but tells of new coins only. */
const TOLD_WITHIN_MS = 7 * 24 * 3_600_000;
/** The newest; an older one takes its turn once one of these is settled. */
const FOLLOWED_AT_ONCE = 100;
/** Older clients name the amount before the fee that the receiver has paid. */
const MAX_FEE = 0.0999 * UNITS_PER_COIN;

export interface Writer {
  /** This account, here or on another device. */
  isOwn: boolean;
  /** The only one who can have been paid, where there is but one. */
  payee?: string;
}

export function judgeTransfer(
  { transferInfo, timestamp }: Pick<LocalMessage, "transferInfo" | "timestamp">,
  found: PaidTransaction | "unclear" | null,
  { isOwn, payee }: Writer,
): Partial<TransferInfo> {
  const { from, to, amount } = transferInfo!;
  const age = serverNow() - timestamp;
  if (!found && !(isOwn && age < ARRIVES_WITHIN_MS)) return age > SPREADS_WITHIN_MS ? { proof: "missing" } : {};
  if (!found || found === "unclear") return age > SPREADS_WITHIN_MS ? { proof: undefined } : {};
  const paid = found.paidTo(to);
  const inCoins = Math.round(amount * UNITS_PER_COIN);
  // earlier versions have stored some large amounts in units
  const claimed = amount > 1000 && inCoins > paid + MAX_FEE ? amount : inCoins;
  const isPaid = to !== from && paid > 0 && claimed > 0 && claimed <= paid + MAX_FEE;
  if (!found.payers.includes(from) || !isPaid || (payee && to !== payee)) return { proof: "missing" };
  if (!isOwn && timestamp - found.signedAt > TOLD_WITHIN_MS) return { proof: undefined };
  const proof = found.isMined ? "mined" : found.isSure || isOwn ? "seen" : "told";
  return { proof, amount: Math.min(claimed, paid) / UNITS_PER_COIN };
}

interface OpenTransfer {
  txId: string;
  /** Changes when another message tells of it. */
  key: string;
}

/** Transactions of which something is left to find out. */
function openIn(rows: readonly LocalMessage[]): OpenTransfer[] {
  const byTxId = new Map<string, LocalMessage[]>();
  for (const row of rows) {
    const { txId } = row.transferInfo!;
    if (!byTxId.get(txId)?.push(row)) byTxId.set(txId, [row]);
  }
  const isOpen = (messages: readonly LocalMessage[]) => {
    const proofs = messages.map(({ transferInfo }) => transferInfo!.proof);
    return !messages.every(isDeletedMessage) && (proofs.includes(undefined) || !proofs.includes("mined"));
  };
  return [...byTxId]
    .filter(([, messages]) => isOpen(messages))
    .map(([txId, { length }]) => ({ txId, key: `${txId}:${length}` }))
    .slice(0, FOLLOWED_AT_ONCE);
}

/** Ends with the returned function. */
export function followTransfers(
  { db, messages, eventWriter }: Kit,
  find: (txId: string) => Promise<PaidTransaction | "unclear" | null>,
  writerOf: (message: LocalMessage) => Writer,
): () => void {
  const timers = new Timers();
  let open: OpenTransfer[] = [];
  let isWorking = false;
  let isEnded = false;
  /** When each is asked for again, and how long the pause was. */
  const pauses = new Map<string, { until: number; ms: number }>();
  const dueAt = ({ key }: OpenTransfer) => pauses.get(key)?.until ?? 0;

  async function prove({ txId, key }: OpenTransfer): Promise<void> {
    let longest = MAX_DELAY_MS;
    try {
      const found = await find(txId);
      if (isEnded) return;
      if (!found) longest = LONGEST_PAUSE_FOR_MISSING_MS;
      else if (found !== "unclear" && found.isMined) longest = Infinity;
      await eventWriter.writeTransferProof(txId, (row) => judgeTransfer(row, found, writerOf(row)));
    } catch (error) {
      if (!isEnded) console.warn("[wallet] transfer not checked:", error);
    }
    const ms = longest === Infinity ? longest : Math.min((pauses.get(key)?.ms ?? FIRST_PAUSE_MS / 2) * 2, longest);
    pauses.set(key, { until: Date.now() + ms, ms });
  }

  async function work(): Promise<void> {
    if (isWorking) return;
    isWorking = true;
    let next: OpenTransfer | undefined;
    while (!isEnded && (next = open.find((transfer) => dueAt(transfer) <= Date.now()))) await prove(next);
    isWorking = false;
    const soonest = Math.min(...open.map(dueAt));
    if (soonest < Infinity) timers.start("next", soonest - Date.now(), () => void work());
  }

  function start(): void {
    const rows = liveQuery(() => messages.getTransfers()).subscribe({
      next(transfers) {
        open = openIn(transfers);
        void work();
      },
      error: (error) => isEnded || console.warn("[wallet] transfers not followed:", error),
    });
    stop = () => {
      rows.unsubscribe();
      timers.clearAll();
      open = [];
    };
  }
  let stop = () => {};
  const stepBack = runAsLeader(`transfers in ${db.name}`, start, { stop: () => stop() });
  const ignoreNetwork = onNetworkChange(({ connected }) => {
    if (!connected) return;
    pauses.clear();
    void work();
  });
  return () => {
    isEnded = true;
    stepBack();
    ignoreNetwork();
    stop();
    timers.end();
  };
}
