/**
 * One proxy could list coins that nobody has, or has any more, and hide others. So an output counts in the balance once
 * two have listed it, and then until two leave it out or the account has spent it, which its signature shows. Where no
 * second one answers, the first is believed. What is spent is proved in any case.
 */
import { askAll } from "../node/witnesses.ts";
import { keyOf } from "./lookup.ts";
import { followBack } from "./ownHistory.ts";
import { spentBy } from "./provenOutputs.ts";
import { checkUnspentReadyBlockChain } from "./readiness.ts";
import type { UnspentOutput, Unspents } from "./unspents.ts";

/** One proxy alone must not keep the page busy. */
const MOST_PROVED = 50;
/** Seconds. By so much a transaction may seem older than what it spends, since clocks differ. */
const CLOCK_DIFFERENCE = 15 * 60;

const byKey = (outputs: UnspentOutput[]) => new Map(outputs.map((output) => [keyOf(output), output]));

/** What the account has spent since the oldest of these outputs came. `isWhole`: nothing else. */
async function findSpent({ parent, address, actions }: Unspents, lone: UnspentOutput[], listed: UnspentOutput[]) {
  const { provenOutputs } = parent;
  const times = lone.slice(0, MOST_PROVED).map(({ txid }) =>
    provenOutputs.transaction(txid).then(
      ({ nTime }) => nTime,
      () => Infinity, // made up
    ),
  );
  const since = Math.min(...(await Promise.all(times))) - CLOCK_DIFFERENCE;
  const { own, isWhole } = await followBack(provenOutputs, address, since < Infinity ? listed : [], since);
  const here = actions.value.flatMap(({ completed, inputs }) => (completed && inputs) || []);
  return { spent: new Set([...here, ...own.flatMap(spentBy)].map(keyOf)), isWhole };
}

/** What the proxies list together. Nothing when none answers. */
export async function listOutputs(account: Unspents, addresses: string[]): Promise<UnspentOutput[] | undefined> {
  const { api, provenOutputs } = account.parent;
  const answers = await askAll<unknown>(api, "txunspent", [addresses, 1, 9_999_999], account.address);
  if (!answers.length) return undefined;
  const lists = answers.map((answer) =>
    byKey(Array.isArray(answer) ? answer.filter((output) => addresses.includes(output?.address)) : []),
  );
  const known = byKey(account.unspents.value.filter(({ witness }) => witness === "found" || witness === "likely"));
  const isAlone = answers.length < 2;
  if (isAlone && api.get.proxies().length > 1) lists.push(known); // in place of who is silent
  const listed = lists.flatMap((list) => [...list.values()]);
  const versionsOf = (key: string) => lists.flatMap((list) => list.get(key) ?? []);
  const lone = listed.filter((output) => versionsOf(keyOf(output)).length < lists.length);
  const { spent, isWhole } = await findSpent(account, lone, listed);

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
      isWhole && (await provenOutputs.isSignedBy(output.txid, account.address).catch(() => false));
    if (known.has(key) || (!isAlone && (await isOwn()))) return { ...output, witness: "likely" };
    return { ...output, witness: isAlone ? undefined : "missing" };
  }
  const isLost = new Set(lone.map(keyOf).filter((key) => spent.has(key)));
  return Promise.all([...new Set(listed.map(keyOf))].filter((key) => !isLost.has(key)).map(judge));
}
