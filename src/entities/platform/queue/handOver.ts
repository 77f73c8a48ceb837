/** Gives a transaction to all nodes at once: one could refuse it, keep it to itself, or never answer. */
import type { Action } from "./action.ts";
import { codeOf, isLostAnswer, MAY_BE_SPENT } from "./failures.ts";
import { SECOND } from "./times.ts";

/** So long the others may still take what one refuses. */
const PATIENCE_MS = 3 * SECOND;

const isRefusal = (failure: unknown) => !isLostAnswer(codeOf(failure));
const isSpent = (failure: unknown) => MAY_BE_SPENT.includes(codeOf(failure));

/**
 * The first answer of a node that has taken it. Coins count as refused only once all nodes have refused them: one whose answer is
 * late or lost may have taken them. Anything else fails with a refusal, if there is one.
 */
export async function handOver(
  { account, txid, spendsCoins }: Action,
  method: string,
  parameters: unknown[],
): Promise<string | undefined> {
  const { api } = account.parent;
  const asked = api.get.proxies().map(async ({ id }) => {
    const answer: unknown = await api.rpc(method, parameters, { proxy: id, once: true });
    if (answer !== txid) throw "actions_noAnswer";
    return txid;
  });
  const taken = Promise.any(asked).catch(({ errors }: AggregateError) => {
    throw errors.find((failure) => isRefusal(failure) !== spendsCoins) ?? errors[0];
  });
  if (spendsCoins) return taken;
  const refused = asked.map((answer) => answer.then(() => taken, refuseLater));
  return Promise.race([taken, ...refused]);

  async function refuseLater(failure: unknown): Promise<string | undefined> {
    if (!isRefusal(failure) || isSpent(failure)) return taken; // another may just be spending them for this one
    await new Promise((resolve) => setTimeout(resolve, PATIENCE_MS));
    throw failure;
  }
}
