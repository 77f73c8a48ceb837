/**
 * One proxy could list coins that nobody has, or has any more, and hide others. So an output counts in the balance once two list it,
 * or one does and it is proved. It may be spent before, since the chain decides about that. Where no second one answers, the first is
 * believed.
 */
import { withTimeout } from "../../../shared/lib/timeout.ts";
import { withoutThoseBehind } from "../node/behind.ts";
import type { Answer } from "../node/witnesses.ts";
import { findUnspent, isRecalled } from "./loneOutputs.ts";
import { keyOf } from "./lookup.ts";
import { ripen } from "./readiness.ts";
import type { UnspentOutput, Unspents } from "./unspents.ts";

/** A proxy that never answers holds up no balance. */
const PATIENCE_MS = 1000;
/** Who spends can wait longer. */
const SPENDING_PATIENCE_MS = 4000;
/** Of what each proxy alone lists: one must not keep the page busy. */
const MOST_PROVED = 50;

/** Whether the proxies say the same of it. */
const isSame = (output: UnspentOutput, other?: UnspentOutput): boolean =>
  other?.amount === output.amount && other.scriptPubKey === output.scriptPubKey;

/** Marks what the outputs are worth, at once where they are known from before. Gives those that this proxy has left out. */
export async function findWitnesses(
  account: Unspents,
  listed: UnspentOutput[],
  addresses: string[],
): Promise<UnspentOutput[]> {
  const known = new Map(account.unspents.value.map((output) => [keyOf(output), output]));
  const isKnown = (output: UnspentOutput) => isSame(output, known.get(keyOf(output)));
  const recall = (output: UnspentOutput) => {
    const before = isKnown(output) ? known.get(keyOf(output)) : undefined;
    output.witness = before?.witness; // no proxy tells that
    if (before) ripen(output, before);
  };
  listed.forEach(recall);
  if (account.parent.api.get.proxies().length < 2) return [];
  const unlisted = new Map((account.unspents.unlisted ?? []).map((output) => [keyOf(output), output]));
  for (const [key, output] of known) unlisted.set(key, output);
  for (const output of listed.filter(isKnown)) unlisted.delete(keyOf(output));
  account.unspents.unlisted = [...unlisted.values()].filter(isRecalled);

  const hearing = hearOthers(account, listed, addresses, recall).catch((error: unknown) => {
    console.warn("[action] no witness for outputs:", error);
    return [];
  });
  account.hearing = withTimeout(hearing, SPENDING_PATIENCE_MS, "witnesses of outputs").catch(() => {});
  const isNews = listed.length !== known.size || !listed.every(isKnown);
  const inTime = isNews ? withTimeout(hearing, PATIENCE_MS, "witnesses of outputs") : Promise.reject();
  return inTime.catch(() => {
    void hearing.then((hidden) => account.addUnspents(hidden));
    return [];
  });
}

/** Seconds. */
const lastListedAt = ({ unspents, parent }: Unspents): number =>
  (unspents.compared ?? Number(unspents.updated)) / 1000 + (parent.app.platform.timeDifference ?? 0);

/** Those that had a witness and are left out, or altered, by a proxy that has none now, unless the account has spent them. */
export async function findUnlisted(account: Unspents): Promise<UnspentOutput[]> {
  await account.hearing;
  const { unlisted = [], value } = account.unspents;
  const knowledge = { lastListed: lastListedAt(account), witnesses: 1 };
  return unlisted.length ? findUnspent(account, unlisted, value, knowledge).catch(() => unlisted) : [];
}

/** What each proxy lists. */
type Lists = Answer<Map<string, UnspentOutput>>[];

/** Gives what the proxy that is asked first leaves out. */
async function hearOthers(
  account: Unspents,
  listed: UnspentOutput[],
  addresses: string[],
  recall: (output: UnspentOutput) => void,
): Promise<UnspentOutput[]> {
  const askedAt = Date.now();
  const lastListed = lastListedAt(account);
  const answers = await account.parent.api.rpcwide("txunspent", [addresses, 1, 9_999_999]);
  const lists: Lists = Object.entries(answers).flatMap(([proxy, { data, error }]) => {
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
  const open = await markFound(account, lists, all);
  if (open.size) await proveLone(account, lists, all, open, lastListed);
  account.unspents.compared = askedAt;
  delete account.unspents.unlisted;
  return hidden;
}

/** Marks those that two proxies list. Gives those that one alone lists. */
async function markFound(
  { parent }: Unspents,
  lists: Lists,
  all: Map<string, UnspentOutput>,
): Promise<Set<UnspentOutput>> {
  const open = new Set(all.values());
  for (const output of open) {
    const told = lists.flatMap(({ answer }) => answer.get(keyOf(output)) ?? []);
    if (told.length < 2) continue;
    const made = told.every((other) => isSame(output, other)) ? output : await parent.provenOutputs.correctOne(told);
    if (!made) continue;
    Object.assign(output, { amount: made.amount, scriptPubKey: made.scriptPubKey, witness: "found" });
    for (const other of told) ripen(output, other);
    open.delete(output);
  }
  for (const output of open) output.witness = isRecalled(output) ? "likely" : "missing"; // until more is found out
  return open;
}

/** Finds out which of those that one proxy alone lists are there. */
async function proveLone(
  account: Unspents,
  lists: Lists,
  all: Map<string, UnspentOutput>,
  open: Set<UnspentOutput>,
  lastListed: number,
): Promise<void> {
  const { api } = account.parent;
  const upToDate = await withoutThoseBehind(api, account.address, lists);
  const lone = upToDate.flatMap(({ answer }) => {
    const listedHere = [...answer.keys()].flatMap((key) => all.get(key) ?? []).filter((output) => open.has(output));
    const news = listedHere.filter((output) => !isRecalled(output));
    return [...listedHere.filter(isRecalled), ...news.slice(0, MOST_PROVED)];
  });
  const sure = [...all.values()].filter((output) => !open.has(output));
  const witnesses = Math.min(upToDate.length, 2);
  const proved = await findUnspent(account, lone, sure, { lastListed, witnesses }).catch(
    () => lone.filter(isRecalled), // a transaction could not be had
  );
  for (const output of open) output.witness = proved.includes(output) ? "likely" : "missing";
}
