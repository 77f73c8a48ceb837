/** Whether the nodes have a transaction that somebody tells of, and what it pays. */
import { loadPlatform } from "#entities/platform/appInitializer";
import type { Actions } from "#entities/platform/legacy";
import { lookUpWide } from "#entities/platform/queue/lookup";

export interface PaidTransaction {
  /** All nodes that answer have it in a block. */
  isMined: boolean;
  /** False where one node alone tells of it, while others are silent. */
  isSure: boolean;
  /** Who has signed it. */
  payers: string[];
  /** When that was, as the transaction itself says. */
  signedAt: number;
  /** Units. */
  paidTo(address: string): number;
}

async function readyActions(): Promise<Actions> {
  const platform = await loadPlatform();
  await platform.readyApi();
  return platform.actions;
}

/** Whether somebody wrote the post, as its signature says. Fails where no node can tell. */
export async function isAuthor(address: string, postId: string): Promise<boolean> {
  return (await (await readyActions()).verifiedTransactions.author(postId)) === address;
}

/** Whether this device has sent it and still looks for it: who would pay again now might pay twice. */
const isFollowed = (actions: Pick<Actions, "getAccounts">, txId: string) =>
  Object.values(actions.getAccounts()).some((account) =>
    account.actions.value.some((action) => action.stage === "sent" && action.transaction === txId),
  );

/**
 * Null when no node knows it. "unclear" when one doesn't and another does, or when one alone denies it. Throws when
 * none answers.
 */
export async function findTransaction(
  txId: string,
  asked: Actions | Promise<Actions> = readyActions(),
): Promise<PaidTransaction | "unclear" | null> {
  const actions = await asked;
  const { known, confirmed, unknown, silent } = await lookUpWide(actions.api, txId, actions.app.user.address.value);
  if (!known && !unknown) throw new Error("no node has answered");
  const isAlone = known + unknown === 1 && silent > 0;
  if (unknown) return known || isAlone || isFollowed(actions, txId) ? "unclear" : null;
  const { verifiedTransactions } = actions;
  const payments = await verifiedTransactions.payments(txId);
  return {
    isMined: confirmed === known && !isAlone,
    isSure: !isAlone,
    payers: await verifiedTransactions.signers(txId),
    signedAt: (await verifiedTransactions.transaction(txId)).nTime * 1000,
    paidTo: (address) => payments.reduce((sum, { to, units }) => (to === address ? sum + units : sum), 0),
  };
}
