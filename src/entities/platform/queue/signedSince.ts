/**
 * What an account has signed lately, on its other devices too: its coins lead back there, and nobody can forge a signature. So it needs
 * no second witness, should one node be silent about it or deny it.
 */
import { withTimeout } from "../../../shared/lib/timeout.ts";
import type { Transaction } from "../chain/index.ts";
import { askAll, type Witnesses } from "../node/witnesses.ts";
import { spentBy, type ProvenOutputs } from "./provenOutputs.ts";
import type { UnspentOutput } from "./unspents.ts";

const PATIENCE_MS = 3000;
const MOST_TRANSACTIONS = 40;

/** The newest for which `read` gives something, after that time (Unix seconds). */
export async function findSignedSince<T>(
  api: Witnesses,
  proven: ProvenOutputs,
  address: string,
  since: number,
  read: (txid: string, made: Transaction) => Promise<T | undefined>,
): Promise<{ found: T; at: number } | undefined> {
  async function search(coins: UnspentOutput[]) {
    const found: { found: T; at: number }[] = [];
    const seen = new Set<string>();
    async function look(txid: string): Promise<string[]> {
      const made = await proven.transaction(txid);
      if (made.nTime <= since) return [];
      const one = (await proven.isSignedBy(txid, address)) ? await read(txid, made) : undefined;
      if (one === undefined) return spentBy(made).map((spent) => spent.txid);
      found.push({ found: one, at: made.nTime });
      return []; // what it spends is older
    }
    let open = coins.toSorted((a, b) => (a.confirmations ?? 0) - (b.confirmations ?? 0)).map(({ txid }) => txid);
    while (open.length) {
      const next = [...new Set(open)].filter((txid) => !seen.has(txid)).slice(0, MOST_TRANSACTIONS - seen.size);
      for (const txid of next) seen.add(txid);
      open = (await Promise.all(next.map(look))).flat();
    }
    return found;
  }
  const lists = await askAll<UnspentOutput[]>(api, "txunspent", [[address], 0, 9_999_999], PATIENCE_MS);
  const searching = lists.map((coins) => withTimeout(search(coins), PATIENCE_MS, "own records").catch(() => []));
  return (await Promise.all(searching)).flat().toSorted((a, b) => b.at - a.at)[0];
}
