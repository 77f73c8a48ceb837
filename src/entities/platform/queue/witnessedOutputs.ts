/**
 * One proxy could list coins that nobody has, or has any more, and hide others. So an output counts in the balance once two list it,
 * or one does and it is proved. It may be spent before, since the chain decides about that. Where no second one answers, the first is
 * believed.
 */
import { withoutThoseBehind } from "../node/behind.ts";
import { findUnspent } from "./loneOutputs.ts";
import { keyOf } from "./lookup.ts";
import { ripen } from "./readiness.ts";
import type { UnspentOutput, Unspents } from "./unspents.ts";

/** A proxy that never answers holds up no balance. */
const PATIENCE_MS = 1000;
/** Of what each proxy alone lists: one must not keep the page busy. */
const MOST_PROVED = 50;

/** Marks what the outputs are worth, at once where they are known from before. Gives those that this proxy has left out. */
export async function findWitnesses(
  account: Unspents,
  listed: UnspentOutput[],
  addresses: string[],
): Promise<UnspentOutput[]> {
  const known = new Map(account.unspents.value.map((output) => [keyOf(output), output]));
  const isKnown = (output: UnspentOutput) => known.get(keyOf(output))?.amount === output.amount;
  const recall = (output: UnspentOutput) => {
    const before = isKnown(output) ? known.get(keyOf(output))! : undefined;
    output.witness = before?.witness; // no proxy tells that
    if (before) ripen(output, before);
  };
  listed.forEach(recall);
  if (account.parent.api.get.proxies().length < 2) return [];

  let isLate = false;
  const asking = askOthers(account, listed, addresses, recall)
    .catch((error: unknown) => {
      console.warn("[action] no witness for outputs:", error);
      return [];
    })
    .then((hidden) => {
      if (isLate) account.addUnspents(hidden);
      return hidden;
    });
  let timer: ReturnType<typeof setTimeout>;
  const patience = new Promise<UnspentOutput[]>((resolve) => (timer = setTimeout(resolve, PATIENCE_MS, [])));
  const isNews = listed.length !== known.size || !listed.every(isKnown);
  const hidden = await (isNews ? Promise.race([asking, patience]) : []);
  clearTimeout(timer!);
  isLate = true;
  return hidden;
}

/** Gives the outputs that count although `listed` lacks them. */
async function askOthers(
  account: Unspents,
  listed: UnspentOutput[],
  addresses: string[],
  recall: (output: UnspentOutput) => void,
): Promise<UnspentOutput[]> {
  const { api, provenOutputs, app } = account.parent;
  const lastListed = Number(account.unspents.updated) / 1000 + (app.platform.timeDifference ?? 0);
  const answers = await api.rpcwide("txunspent", [addresses, 1, 9_999_999]);
  const lists = Object.entries(answers).flatMap(([proxy, { data, error }]) => {
    const outputs = (Array.isArray(data) ? (data as UnspentOutput[]) : []).filter(Boolean);
    outputs.forEach(recall);
    return error ? [] : [{ proxy, answer: new Map(outputs.map((output) => [keyOf(output), output])) }];
  });
  if (lists.length < 2) return [];

  const all = new Map(listed.map((output) => [keyOf(output), output]));
  const hidden = lists
    .flatMap(({ answer }) => [...answer.values()])
    .filter((output) => !all.has(keyOf(output)) && addresses.includes(output.address));
  for (const output of hidden) all.set(keyOf(output), output);

  const open = new Set(all.values());
  for (const output of open) {
    const told = lists.flatMap(({ answer }) => answer.get(keyOf(output)) ?? []);
    if (told.length < 2) continue;
    const isSame = ({ amount, scriptPubKey }: UnspentOutput) =>
      amount === output.amount && scriptPubKey === output.scriptPubKey;
    const made = told.every(isSame) ? output : await provenOutputs.correctOne(told);
    if (!made) continue;
    Object.assign(output, { amount: made.amount, scriptPubKey: made.scriptPubKey, witness: "found" });
    for (const other of told) ripen(output, other);
    open.delete(output);
  }
  if (!open.size) return hidden;
  const upToDate = await withoutThoseBehind(api, account.address, lists);
  const lone = upToDate.flatMap(({ answer }) => {
    const listedHere = [...answer.keys()].flatMap((key) => all.get(key) ?? []).filter((output) => open.has(output));
    const isFound = ({ witness }: UnspentOutput) => witness === "found";
    const news = listedHere.filter((output) => !isFound(output));
    return [...listedHere.filter(isFound), ...news.slice(0, MOST_PROVED)];
  });
  const sure = [...all.values()].filter((output) => !open.has(output));
  const witnesses = Math.min(upToDate.length, 2);
  const proved = await findUnspent(account, lone, sure, { lastListed, witnesses }).catch(
    () => lone.filter(({ witness }) => witness === "found"), // a transaction could not be had
  );
  for (const output of open) output.witness = proved.includes(output) ? "found" : "missing";
  return hidden.filter(({ witness }) => witness === "found");
}
