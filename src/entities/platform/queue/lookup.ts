/** Looks a transaction up at all nodes. */
import { withoutLagging } from "#entities/platform/node/laggingNodes";
import { askEach, type Proxies } from "#entities/platform/node/quorum";
import { asRecord } from "#entities/platform/nodeFields";
import { codeOf } from "./failures";
import type { NodeCounts } from "./outcome";

export interface FullTransaction {
  txid: string;
  height?: number;
  confirmations?: number;
  vin: { txid?: string; vout?: number; coinbase?: unknown }[];
  vout: { value: number; n: number; scriptPubKey: { addresses?: string[]; hex: string; type?: string } }[];
}

/** Identifies an output by its transaction and index. */
export const outpointOf = ({ txid, vout }: { txid?: string; vout?: number }) => `${txid}:${vout}`;

const UNKNOWN_TRANSACTION = [-5, -8];
const isUnknownTransaction = (failure: unknown) => UNKNOWN_TRANSACTION.includes(codeOf(failure) as number);

/**
 * Counts the replies of the nodes. With the `address` of the account that asks, a node that lags behind the chain counts
 * as silent if it doesn't know a transaction that another node has.
 */
export async function lookUpAtAllNodes(api: Proxies, txid: string, address?: string | null): Promise<NodeCounts> {
  const results = await askEach(api, "getrawtransaction", [txid, 1]);
  const answers = results.map((one) => asRecord("answer" in one && one.answer));
  const known = answers.filter((answer) => answer.txid === txid);
  const isDenied = (one: (typeof results)[number]) => "error" in one && isUnknownTransaction(one.error);
  const isDisputed = known.length > 0 && results.some(isDenied);
  const countable = address && isDisputed ? await withoutLagging(api, address, results) : results;
  const unknown = countable.filter(isDenied).length;
  return {
    known: known.length,
    confirmed: known.filter(({ confirmations }) => Number(confirmations) > 0).length,
    unknown,
    silent: api.get.proxies().length - known.length - unknown,
  };
}
