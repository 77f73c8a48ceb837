/**
 * The recent transactions of an account, from its other devices too. Each spends the change of an earlier one, so its
 * unspent outputs lead back through all of them. Signatures prove them, so one proxy is enough to load them.
 */
import type { Transaction } from "#entities/platform/chain/index";
import { quorumOf, askAll, PROXIES_DISAGREE, type Verified } from "#entities/platform/node/quorum";
import { spentBy, type VerifiedTransactions } from "./verifiedTransactions";
import type { UnspentOutput } from "./unspents";

const MAX_TRANSACTIONS = 100;
const TIMEOUT_MS = 3000;

/** The newest outputs of all lists in turn, so that a long list can't crowd out the others. */
function newestOf(lists: UnspentOutput[][]): string[] {
  const sorted = lists.map((list) => list.toSorted((a, b) => (a.confirmations ?? 0) - (b.confirmations ?? 0)));
  const ranked = sorted.flatMap((list) => list.map(({ txid }, rank) => ({ txid, rank })));
  return ranked.toSorted((a, b) => a.rank - b.rank).map(({ txid }) => txid);
}

/** The account's transactions after that time (Unix seconds), newest first. `isComplete`: no limit has cut it short. */
export async function traceInputs(
  verified: VerifiedTransactions,
  address: string,
  lists: UnspentOutput[][],
  since: number,
): Promise<{ own: Transaction[]; isComplete: boolean }> {
  const deadline = performance.now() + TIMEOUT_MS;
  const own: Transaction[] = [];
  const seen = new Set<string>();
  const read = async (txid: string) =>
    (await verified.isSignedBy(txid, address)) ? [await verified.transaction(txid)] : [];
  let unread = newestOf(lists);
  while (unread.length && own.length < MAX_TRANSACTIONS && performance.now() < deadline) {
    const next = [...new Set(unread)].filter((txid) => !seen.has(txid)).slice(0, MAX_TRANSACTIONS);
    for (const txid of next) seen.add(txid);
    const transactions = (await Promise.all(next.map((txid) => read(txid).catch(() => [])))).flat();
    const recent = transactions.filter(({ nTime }) => nTime > since);
    own.push(...recent);
    unread = recent.flatMap(spentBy).map(({ txid }) => txid);
  }
  return { own: own.toSorted((a, b) => b.nTime - a.nTime), isComplete: !unread.length };
}

/** Traces the account's transactions from all outputs that any proxy lists with at most so many confirmations. */
export async function transactionsSince(
  verified: VerifiedTransactions,
  address: string,
  since = 0,
  confirmations = 9_999_999,
) {
  const answers = await askAll(verified.api, "txunspent", [[address], 0, confirmations]);
  const lists = answers.filter((answer): answer is UnspentOutput[] => Array.isArray(answer));
  return traceInputs(verified, address, lists, since);
}

/**
 * Reads a record of the account that is about to be changed and signed again. It is trusted if two proxies agree on it,
 * else if the account has signed it. If its transaction may be too old to be found, it is also trusted while only one
 * proxy responds. `isSigned` gets the account's recent transactions, newest first, and returns undefined when they
 * don't show whether the answer is signed.
 */
export async function loadVerified(
  verified: VerifiedTransactions,
  address: string,
  [method, parameters]: [method: string, parameters: unknown[]],
  isSigned: (answer: unknown, own: Transaction[]) => boolean | undefined | Promise<boolean | undefined>,
  fingerprint?: (answer: unknown) => unknown,
): Promise<Verified<unknown>> {
  const { api } = verified;
  const answers = await askAll(api, method, parameters, address);
  if (!answers.length) await api.rpc(method, parameters); // throws the reason
  const agreed = api.get.proxies().length > 1 ? quorumOf(answers, fingerprint) : answers[0];
  if (agreed) return agreed as Verified<unknown>;
  const { own, isComplete } = await transactionsSince(verified, address);
  const areSigned = await Promise.all(answers.map((answer) => isSigned(answer, own)));
  const signed = answers.filter((_answer, i) => areSigned[i]);
  const mayBeOld = !isComplete || areSigned.includes(undefined);
  const candidates = !signed.length && mayBeOld ? answers : signed;
  // even signed answers may differ, in fields that the signature doesn't cover
  if (candidates.length !== 1) throw PROXIES_DISAGREE;
  return candidates[0] as Verified<unknown>;
}
