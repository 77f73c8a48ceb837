/** What the notification sockets tell of a block, and what somebody missed of earlier blocks. */
import { Transaction } from "#entities/platform/chain/index";
import type { Chain } from "./chain.ts";
import { outputsOf, type ChainTransaction } from "./transactions.ts";

export interface Notice {
  msg: string;
  txid: string;
  time: number;
  [field: string]: unknown;
}

/** The notices that one address gets of a mined transaction; `node` reports them. */
export function noticesFor(address: string, transaction: ChainTransaction, node: string): Notice[] {
  const { txid, time, author, height, record } = transaction;
  const notices: Notice[] = [];
  const received = outputsOf(Transaction.fromHex(transaction.hex)).filter((output) => output.address === address);
  if (received.length || author === address) {
    const amount = received.reduce((sum, { value }) => sum + value, 0);
    notices.push({ msg: "transaction", txid, addr: address, time, amount, nout: received[0]?.vout ?? 0, height, node });
  }
  if (record?.kind === "userInfo") notices.push({ msg: "event", mesType: "userInfo", addrFrom: author, txid, time });
  return notices;
}

/** The newest `count` notices of the blocks after `height`, behind a record of the current block. */
export function missedNotices(chain: Chain, address: string, height: number, count: number, node: string) {
  const missed = [...chain.transactions.values()]
    .filter((transaction) => transaction.height !== null && transaction.height > height)
    .flatMap((transaction) =>
      noticesFor(address, transaction, node).map((notice) => ({ ...notice, nblock: transaction.height })),
    );
  return [{ height: chain.height, block: chain.height, time: chain.time }, ...missed.slice(-count)];
}
