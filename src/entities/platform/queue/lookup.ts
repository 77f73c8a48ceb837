/** Asks the nodes for a transaction. */
import { askAny } from "../node/askAny.ts";
import { codeOf } from "./failures.ts";
import type { NodeClient } from "./page.ts";

export interface FullTransaction {
  txid: string;
  height?: number;
  confirmations?: number;
  vin: { txid?: string; vout?: number; coinbase?: unknown }[];
  vout: { value: number; n: number; scriptPubKey: { addresses?: string[]; hex: string; type?: string } }[];
}

/** Names an output. */
export const keyOf = ({ txid, vout }: { txid?: string; vout?: number }) => `${txid}:${vout}`;

const UNKNOWN_TRANSACTION = [-5, -8];
export const isUnknownTransaction = (failure: unknown) => UNKNOWN_TRANSACTION.includes(codeOf(failure) as number);

export const lookUp = (api: NodeClient, txid: string): Promise<FullTransaction> =>
  askAny(api, "getrawtransaction", [txid, 1]);

/** How many nodes have the transaction, have it in a block, don't know it, and could not be asked. */
export async function lookUpWide(api: NodeClient, txid: string) {
  const answers = Object.values(await api.rpcwide("getrawtransaction", [txid, 1]));
  const known = answers.filter(({ data }) => data?.txid === txid);
  const unknown = answers.filter(({ error }) => isUnknownTransaction(error)).length;
  return {
    known: known.length,
    confirmed: known.filter(({ data }) => data.confirmations > 0).length,
    unknown,
    silent: answers.length - known.length - unknown,
  };
}
