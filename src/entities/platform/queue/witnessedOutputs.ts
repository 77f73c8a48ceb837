/**
 * A faulty or hostile node may list outputs that don't exist or are spent, and leave out others. So an output counts in
 * the balance once two nodes have listed it, until two leave it out or a transaction signed by the account spends it. A
 * node that is the only one to reply is believed. Before an output is spent, `provenOutputs.ts` checks it in any case.
 */
import { askAll } from "../node/quorum.ts";
import { keyOf } from "./lookup.ts";
import { followBack } from "./ownHistory.ts";
import { spentBy } from "./provenOutputs.ts";
import { checkUnspentReadyBlockChain } from "./readiness.ts";
import type { UnspentOutput, Unspents } from "./unspents.ts";

/** For each node's list, so that a long one can't keep the page busy. */
const MOST_PROVED = 50;
/** Seconds. A transaction may seem that much older than its inputs, since clocks differ. */
const CLOCK_DIFFERENCE = 15 * 60;

const byKey = (outputs: UnspentOutput[]) => new Map(outputs.map((output) => [keyOf(output), output]));

/** What the account has spent since the oldest output that one node alone lists. `isWhole`: as in `followBack`. */
async function findSpent({ parent, address, actions }: Unspents, lone: UnspentOutput[], lists: UnspentOutput[][]) {
  const { provenOutputs } = parent;
  const times = lone.map(({ txid }) =>
    provenOutputs.transaction(txid).then(
      ({ nTime }) => nTime,
      () => Infinity, // no such transaction
    ),
  );
  const since = Math.min(...(await Promise.all(times))) - CLOCK_DIFFERENCE;
  const { own, isWhole } = await followBack(provenOutputs, address, since < Infinity ? lists : [], since);
  const here = actions.value.flatMap(({ completed, inputs }) => (completed ? inputs : []));
  return { spent: new Set([...here, ...own.flatMap(spentBy)].map(keyOf)), isWhole };
}

/** The outputs of all lists, each with its `witness`, and whether only one node has replied. Nothing when none has. */
export async function listOutputs(
  account: Unspents,
  addresses: string[],
): Promise<{ outputs: UnspentOutput[]; isAlone: boolean } | undefined> {
  const { api, provenOutputs } = account.parent;
  const answers = await askAll<unknown>(api, "txunspent", [addresses, 1, 9_999_999], account.address);
  if (!answers.length) return undefined;
  const lists = answers.map((answer) =>
    byKey(Array.isArray(answer) ? answer.filter((output) => addresses.includes(output?.address)) : []),
  );
  const known = byKey(account.unspents.value.filter(({ witness }) => witness === "found" || witness === "likely"));
  const isAlone = answers.length < 2;
  if (isAlone && api.get.proxies().length > 1) lists.push(known); // stands in for the silent node
  const listed = lists.map((list) => [...list.values()]);
  const versionsOf = (key: string) => lists.flatMap((list) => list.get(key) ?? []);
  const isLone = (output: UnspentOutput) => versionsOf(keyOf(output)).length < lists.length;
  const lone = listed.flatMap((list) => list.filter(isLone).slice(0, MOST_PROVED));
  const { spent, isWhole } = await findSpent(account, lone, listed);
  const isFollowed = new Set(lone.map(keyOf));

  async function judge(key: string): Promise<UnspentOutput> {
    const versions = versionsOf(key);
    const [first] = versions;
    const isSame = versions.every(
      ({ amount, scriptPubKey: to }) => amount === first.amount && to === first.scriptPubKey,
    );
    const { amount, scriptPubKey } = (!isSame && (await provenOutputs.correctOne(versions).catch(() => {}))) || first;
    const output = { ...(versions.find(checkUnspentReadyBlockChain) ?? first), amount, scriptPubKey };
    if (versions.length > 1) return { ...output, witness: "found" };
    const isOwn = async () =>
      isWhole &&
      isFollowed.has(key) &&
      (await provenOutputs.isSignedBy(output.txid, account.address).catch(() => false));
    if (known.has(key) || (!isAlone && (await isOwn()))) return { ...output, witness: "likely" };
    return { ...output, witness: isAlone ? undefined : "missing" };
  }
  const isThere = (output: UnspentOutput) => !isLone(output) || !spent.has(keyOf(output));
  const keys = new Set(listed.flat().filter(isThere).map(keyOf));
  return { outputs: await Promise.all([...keys].map(judge)), isAlone };
}
