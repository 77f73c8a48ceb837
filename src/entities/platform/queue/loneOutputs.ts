/**
 * Outputs that one proxy alone lists: it may show coins that are spent, or the others may hide them. Only the account can spend
 * its coins, and what is left over comes back to it. So its own transactions are followed back from what it has now: an output
 * that none of them spends is still there.
 */
import { bytesToHex } from "@noble/hashes/utils.js";
import { bitcoin, type Transaction } from "../chain/index.ts";
import { keyOf, lookUpWide } from "./lookup.ts";
import type { UnspentOutput, Unspents } from "./unspents.ts";

/** What would take more transactions to find out stays in doubt. */
const MOST_FOLLOWED = 200;
/** Seconds. By so much a transaction may seem older than what it spends, since clocks differ. */
const CLOCK_DIFFERENCE = 15 * 60;

const ageOf = ({ confirmations = 0 }: UnspentOutput) => confirmations;

/** When it was made; nothing if it wasn't. Nobody can make up what the account has signed; of other payments two proxies have to know. */
async function timeOf({ parent, address }: Unspents, output: UnspentOutput): Promise<number | undefined> {
  const { provenOutputs, api } = parent;
  const { txid } = output;
  const made = await provenOutputs.correct(output);
  if (!made || bytesToHex(bitcoin.address.toOutputScript(output.address)) !== output.scriptPubKey) return undefined;
  output.amount = made.amount;
  const isReal = (await provenOutputs.isSignedBy(txid, address)) || (await lookUpWide(api, txid)).confirmed > 1;
  return isReal ? (await provenOutputs.transaction(txid)).nTime : undefined;
}

/** Those of them that are there and not spent. `sure` are the account's other ones. */
export async function findUnspent(
  account: Unspents,
  lone: UnspentOutput[],
  sure: UnspentOutput[],
): Promise<UnspentOutput[]> {
  const { provenOutputs } = account.parent;
  const times = await Promise.all(lone.map((output) => timeOf(account, output).catch(() => undefined)));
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
  const latest = sure.toSorted((a, b) => ageOf(a) - ageOf(b)).slice(0, MOST_FOLLOWED / 2);
  if (latest.length < sure.length) open = open.filter(({ output }) => ageOf(output) < ageOf(latest.at(-1)!));
  await follow([...latest, ...open.map(({ output }) => output)].map(({ txid }) => txid));
  while (open.length && followed.size <= MOST_FOLLOWED) {
    const newest = Math.max(...own.map(({ nTime }) => nTime));
    const isSafe = ({ time }: { time: number }) => time > newest + CLOCK_DIFFERENCE;
    unspent.push(...open.filter(isSafe).map(({ output }) => output));
    const inputs = own.filter(({ nTime }) => nTime === newest).flatMap(({ ins }) => ins);
    const spent = inputs.map(({ hash, index }) => ({ txid: bytesToHex(hash.toReversed()), vout: index }));
    const keys = new Set(spent.map(keyOf));
    open = open.filter((one) => !isSafe(one) && !keys.has(keyOf(one.output)));
    own = own.filter(({ nTime }) => nTime < newest);
    await follow(spent.map(({ txid }) => txid));
  }
  return unspent;
}
