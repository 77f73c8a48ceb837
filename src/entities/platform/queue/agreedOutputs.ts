/**
 * A faulty or hostile node may list outputs that don't exist or are spent, and leave out others. So an output counts in
 * the balance once two nodes have listed it, until two leave it out or a transaction signed by the account spends it. If
 * only one node replies, its list counts. Before an output is spent, `verifiedTransactions.ts` checks it in any case.
 */
import { askAll } from "#entities/platform/node/quorum";
import { outpointOf } from "./lookup";
import { traceInputs } from "./ownTransactions";
import { spentBy, type VerifiedTransactions } from "./verifiedTransactions";
import { checkUnspentReadyBlockChain } from "./readiness";
import type { UnspentOutput, Unspents } from "./unspents";

/** Disputed outputs checked for each node, so that a long list can't keep the page busy. */
const MAX_CHECKED = 50;
/** Seconds. A transaction may seem that much older than its inputs, since clocks differ. */
const MAX_CLOCK_DIFFERENCE = 15 * 60;

const byKey = (outputs: UnspentOutput[]) => new Map(outputs.map((output) => [outpointOf(output), output]));

/** Outputs spent since the oldest disputed one was created. `isComplete` is false if the search was cut short. */
async function findSpent({ parent, address, actions }: Unspents, disputed: UnspentOutput[], lists: UnspentOutput[][]) {
  const { verifiedTransactions } = parent;
  const times = disputed.map(({ txid }) =>
    verifiedTransactions.transaction(txid).then(
      ({ nTime }) => nTime,
      () => Infinity, // no such transaction
    ),
  );
  const since = Math.min(...(await Promise.all(times))) - MAX_CLOCK_DIFFERENCE;
  const { own, isComplete } = await traceInputs(verifiedTransactions, address, since < Infinity ? lists : [], since);
  const spentHere = actions.value.flatMap(({ completed, inputs }) => (completed ? inputs : []));
  return { spent: new Set([...spentHere, ...own.flatMap(spentBy)].map(outpointOf)), isComplete };
}

/** Merges the versions of an output in the lists. If they differ, its transaction decides. */
async function merge(verifiedTransactions: VerifiedTransactions, versions: UnspentOutput[]): Promise<UnspentOutput> {
  const [first] = versions;
  const isSame = ({ amount, scriptPubKey }: UnspentOutput) =>
    amount === first.amount && scriptPubKey === first.scriptPubKey;
  const confirmed = versions.every(isSame) ? first : await verifiedTransactions.findVerified(versions).catch(() => {});
  const { amount, scriptPubKey } = confirmed || first;
  return { ...(versions.find(checkUnspentReadyBlockChain) ?? first), amount, scriptPubKey };
}

/** The outputs that any node lists, each with the nodes' agreement in `witness`. Undefined when no node replies. */
export async function loadAgreedOutputs(
  account: Unspents,
  addresses: string[],
): Promise<{ outputs: UnspentOutput[]; isSingleSource: boolean } | undefined> {
  const { api, verifiedTransactions } = account.parent;
  const answers = await askAll(api, "txunspent", [addresses, 1, 9_999_999], account.address);
  if (!answers.length) return undefined;
  const isSingleSource = answers.length < 2;
  const lists = answers.map((answer) =>
    byKey(Array.isArray(answer) ? answer.filter((output) => addresses.includes(output?.address)) : []),
  );
  const known = byKey(account.unspents.value.filter(({ witness }) => witness === "found" || witness === "likely"));
  if (isSingleSource && api.get.proxies().length > 1) lists.push(known); // stands in for the silent node

  const listed = lists.map((list) => [...list.values()]);
  const versionsOf = (output: UnspentOutput) => lists.flatMap((list) => list.get(outpointOf(output)) ?? []);
  const isDisputed = (output: UnspentOutput) => versionsOf(output).length < lists.length;
  const disputed = listed.flatMap((list) => list.filter(isDisputed).slice(0, MAX_CHECKED));
  const { spent, isComplete } = await findSpent(account, disputed, listed);
  const searched = new Set(disputed.map(outpointOf));

  /** Whether the account has created the output itself, and a complete search shows that it is still unspent. */
  const isOwn = async (output: UnspentOutput) =>
    isComplete &&
    searched.has(outpointOf(output)) &&
    (await verifiedTransactions.isSignedBy(output.txid, account.address).catch(() => false));
  async function findAgreement(output: UnspentOutput): Promise<UnspentOutput["witness"]> {
    if (versionsOf(output).length > 1) return "found";
    if (known.has(outpointOf(output))) return "likely";
    if (isSingleSource) return undefined;
    return (await isOwn(output)) ? "likely" : "missing";
  }
  const unspent = byKey(listed.flat().filter((output) => !isDisputed(output) || !spent.has(outpointOf(output))));
  const outputs = [...unspent.values()].map(async (output) => {
    const merged = await merge(verifiedTransactions, versionsOf(output));
    return { ...merged, witness: await findAgreement(output) };
  });
  return { outputs: await Promise.all(outputs), isSingleSource };
}
