/**
 * One proxy could list coins that nobody has, or has any more. So an output counts in the balance once two list it. It may be
 * spent before, since the chain decides about that. Where no second one answers, the first is believed.
 */
import { keyOf } from "./lookup.ts";
import type { UnspentOutput, Unspents } from "./unspents.ts";

/** A proxy that never answers holds up no balance. */
const PATIENCE_MS = 1000;

/** Marks what the outputs are worth, at once where they are known from before. */
export async function findWitnesses(account: Unspents, listed: UnspentOutput[], addresses: string[]): Promise<void> {
  const known = new Map(account.unspents.value.map((output) => [keyOf(output), output]));
  for (const output of listed) {
    const before = known.get(keyOf(output));
    if (before?.amount === output.amount) output.witness = before.witness;
  }
  const open = listed.filter(({ witness }) => witness !== "found");
  if (!open.length || account.parent.api.get.proxies().length < 2) return;

  let isLate = false;
  const asking = askOthers(account, open, addresses)
    .catch((error: unknown) => console.warn("[action] no witness for outputs:", error))
    .then(() => isLate && account.trigger());
  let timer: ReturnType<typeof setTimeout>;
  const patience = new Promise((resolve) => (timer = setTimeout(resolve, PATIENCE_MS)));
  if (open.some((output) => known.get(keyOf(output))?.amount !== output.amount)) await Promise.race([asking, patience]);
  clearTimeout(timer!);
  isLate = true;
}

async function askOthers(account: Unspents, open: UnspentOutput[], addresses: string[]): Promise<void> {
  const answers = await account.parent.api.rpcwide("txunspent", [addresses, 1, 9_999_999]);
  const lists = Object.entries(answers).flatMap(([proxy, { data, error }]) => {
    const outputs = Array.isArray(data) ? (data as UnspentOutput[]) : [];
    return error ? [] : [{ proxy, amounts: new Map(outputs.map((output) => [keyOf(output), output.amount])) }];
  });
  if (lists.length < 2) return;
  for (const output of open) {
    const isListed = ({ amounts }: (typeof lists)[number]) => amounts.has(keyOf(output));
    const others = lists.filter((list) => !isListed(list)).map(({ proxy }) => proxy);
    const isReal = lists.length - others.length >= 2 || (await isFreshChange(account, output, others));
    const agree = lists.filter(isListed).every(({ amounts }) => amounts.get(keyOf(output)) === output.amount);
    const made = isReal && !agree ? await account.parent.provenOutputs.correct(output) : output;
    output.witness = isReal && made ? "found" : "missing";
    if (made) output.amount = made.amount;
  }
}

/** What the account itself has paid back to itself needs no witness, unless one that has heard of it calls it spent. */
async function isFreshChange(
  { parent, address }: Unspents,
  { txid }: UnspentOutput,
  others: string[],
): Promise<boolean> {
  if (!(await parent.provenOutputs.isSignedBy(txid, address).catch(() => false))) return false;
  const answers = await parent.api.rpcwide("getrawtransaction", [txid, 1]);
  return !others.some((proxy) => answers[proxy]?.data?.confirmations > 0);
}
