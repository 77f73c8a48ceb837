/** Asks the nodes for a transaction. */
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
const isUnknownTransaction = (failure: unknown) => UNKNOWN_TRANSACTION.includes(codeOf(failure) as number);

/** How many nodes have the transaction, have it in a block, don't know it, and could not be asked. */
export async function lookUpWide(api: NodeClient, txid: string) {
  const answers = Object.values(await api.rpcwide("getrawtransaction", [txid, 1]));
  const known = answers.filter(({ data }) => data?.txid === txid);
  const unknown = answers.filter(({ error }) => isUnknownTransaction(error)).length;
  const mined = known.filter(({ data }) => data.confirmations > 0);
  return {
    known: known.length,
    confirmed: mined.length,
    /** As one of them tells of it. */
    found: mined[0]?.data as FullTransaction | undefined,
    unknown,
    silent: answers.length - known.length - unknown,
  };
}
