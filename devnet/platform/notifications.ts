/** The messages that notification sockets send about mined transactions, and those that a client has missed. */
import { Transaction } from "#entities/platform/chain/index";
import type { Chain } from "./chain.ts";
import { outputsOf, type ChainTransaction } from "./transactions.ts";

export interface ChainNotification {
  msg: string;
  txid: string;
  time: number;
  [field: string]: unknown;
}

/** The notifications for one address about a mined transaction. `node` is the node that reports it. */
export function notificationsFor(address: string, transaction: ChainTransaction, node: string): ChainNotification[] {
  const { txid, time, author, height, record } = transaction;
  const notifications: ChainNotification[] = [];
  const received = outputsOf(Transaction.fromHex(transaction.hex)).filter((output) => output.address === address);
  if (received.length || author === address) {
    const amount = received.reduce((sum, { value }) => sum + value, 0);
    notifications.push({
      msg: "transaction",
      txid,
      addr: address,
      time,
      amount,
      nout: received[0]?.vout ?? 0,
      height,
      node,
    });
  }
  if (record?.kind === "userInfo")
    notifications.push({ msg: "event", mesType: "userInfo", addrFrom: author, txid, time });
  return notifications;
}

/** The current block, followed by the newest `count` notifications of the blocks after `height`. */
export function missedNotifications(chain: Chain, address: string, height: number, count: number, node: string) {
  const missed = [...chain.transactions.values()]
    .filter((transaction) => transaction.height !== null && transaction.height > height)
    .flatMap((transaction) =>
      notificationsFor(address, transaction, node).map((one) => ({ ...one, nblock: transaction.height })),
    );
  return [{ height: chain.height, block: chain.height, time: chain.time }, ...missed.slice(-count)];
}
