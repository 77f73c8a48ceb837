/**
 * Outputs that one proxy alone lists: it may show coins that are spent, or the others may hide them. Only the account can spend
 * its coins, and what is left over comes back to it. So its own transactions are followed back from what it has now: an output
 * that none of them spends is still there.
 */
import { bytesToHex } from "@noble/hashes/utils.js";
import { bitcoin, type Transaction } from "../chain/index.ts";
import { keyOf, lookUpWide } from "./lookup.ts";
import { spentBy } from "./provenOutputs.ts";
import type { UnspentOutput, Unspents } from "./unspents.ts";

/** What would take more transactions to find out stays in doubt. */
const MOST_FOLLOWED = 200;
const MOST_SENT = 20;
/** Seconds. By so much a transaction may seem older than what it spends, since clocks differ. */
const CLOCK_DIFFERENCE = 15 * 60;

interface Knowledge {
  /** Seconds. Those with a witness were there at that time. */
  lastListed: number;
  /** So many proxies have to know a payment by somebody else. */
  witnesses: number;
}

/** There was a witness once. */
export const isRecalled = ({ witness }: UnspentOutput): boolean => witness === "found" || witness === "likely";
const ageOf = ({ confirmations = 0 }: UnspentOutput) => confirmations;

/** When it was there for sure; nothing if it never was. Nobody can make up what the account has signed. */
async function timeOf(
  { parent, address }: Unspents,
  output: UnspentOutput,
  { lastListed, witnesses }: Knowledge,
): Promise<number | undefined> {
  if (isRecalled(output)) return lastListed;
  const { provenOutputs, api } = parent;
  const { txid } = output;
  const made = await provenOutputs.correct(output);
  if (!made || bytesToHex(bitcoin.address.toOutputScript(output.address)) !== output.scriptPubKey) return undefined;
  output.amount = made.amount;
  const isReal =
    (await provenOutputs.isSignedBy(txid, address)) || (await lookUpWide(api, txid)).confirmed >= witnesses;
  return isReal ? (await provenOutputs.transaction(txid)).nTime : undefined;
}

/** What this page has sent and no proxy has lost. Nothing may be left over that leads back to it. */
async function sentHere({ actions, parent }: Unspents): Promise<string[]> {
  const txids = actions.value.flatMap(({ transaction }) => transaction ?? []).slice(-MOST_SENT);
  const areThere = await Promise.allSettled(txids.map((txid) => parent.provenOutputs.transaction(txid)));
  return txids.filter((_txid, i) => areThere[i].status === "fulfilled");
}

/** Those of them that are there and not spent. `sure` are the account's other ones. */
export async function findUnspent(
  account: Unspents,
  lone: UnspentOutput[],
  sure: UnspentOutput[],
  knowledge: Knowledge,
): Promise<UnspentOutput[]> {
  const { provenOutputs } = account.parent;
  const times = await Promise.all(lone.map((output) => timeOf(account, output, knowledge).catch(() => undefined)));
  let open = lone.flatMap((output, i) => (times[i] === undefined ? [] : { output, time: times[i] }));

  const followed = new Set<string>();
  let own: Transaction[] = [];
  async function follow(txids: string[]): Promise<void> {
    const others = [...new Set(txids)].filter((txid) => !followed.has(txid));
    for (const txid of others) followed.add(txid);
    if (followed.size > MOST_FOLLOWED) return;
    const isOwn = (txid: string) => provenOutputs.isSignedBy(txid, account.address);
    const found = others.map(async (txid) => ((await isOwn(txid)) ? [await provenOutputs.transaction(txid)] : []));
    own.push(...(await Promise.all(found)).flat());
  }

  const unspent: UnspentOutput[] = [];
  const known = [...sure, ...lone.filter(isRecalled)].toSorted((a, b) => ageOf(a) - ageOf(b));
  const latest = known.slice(0, MOST_FOLLOWED / 2);
  const isCovered = (output: UnspentOutput) => isRecalled(output) || ageOf(output) < ageOf(latest.at(-1)!);
  if (latest.length < known.length) open = open.filter(({ output }) => isCovered(output));
  const news = open.filter(({ output }) => !isRecalled(output)).map(({ output }) => output);
  await follow([...(await sentHere(account)), ...[...latest, ...news].map(({ txid }) => txid)]);
  while (open.length && followed.size <= MOST_FOLLOWED) {
    const newest = Math.max(...own.map(({ nTime }) => nTime));
    const isSafe = ({ time }: { time: number }) => time > newest + CLOCK_DIFFERENCE;
    unspent.push(...open.filter(isSafe).map(({ output }) => output));
    const spent = own.filter(({ nTime }) => nTime === newest).flatMap(spentBy);
    const keys = new Set(spent.map(keyOf));
    open = open.filter((one) => !isSafe(one) && !keys.has(keyOf(one.output)));
    own = own.filter(({ nTime }) => nTime < newest);
    await follow(spent.map(({ txid }) => txid));
  }
  return unspent;
}
