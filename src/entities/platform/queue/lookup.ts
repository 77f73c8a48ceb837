/** Asks the nodes for a transaction. */
import { withoutThoseBehind } from "../node/behind.ts";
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

/**
 * How many nodes have the transaction, have it in a block, don't know it, and could not be asked; and the proxies of those that have it.
 * Where the asker's address is given, a node that is far behind counts as silent when it denies what another has.
 */
export async function lookUpWide(api: NodeClient, txid: string, address?: string | null) {
  const asked = await api.rpcwide("getrawtransaction", [txid, 1]);
  const answers = Object.entries(asked).map(([proxy, answer]) => ({ proxy, answer }));
  const known = answers.filter(({ answer }) => answer.data?.txid === txid);
  const isDenied = ({ answer }: (typeof answers)[number]) => isUnknownTransaction(answer.error);
  const isDisputed = known.length && answers.some(isDenied);
  const heard = address && isDisputed ? await withoutThoseBehind(api, address, answers) : answers;
  const unknown = heard.filter(isDenied).length;
  return {
    holders: known.map(({ proxy }) => proxy),
    known: known.length,
    confirmed: known.filter(({ answer }) => answer.data.confirmations > 0).length,
    unknown,
    silent: answers.length - known.length - unknown,
  };
}
