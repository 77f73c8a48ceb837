/** Looks up the transaction that a chat message about a payment refers to. */
import { loadPlatform } from "#entities/platform/appInitializer";
import type { Actions } from "#entities/platform/legacy";
import { lookUpAtAllNodes } from "#entities/platform/queue/lookup";

export interface PaidTransaction {
  /** All nodes that respond have the transaction in a block, and they are a quorum. */
  isMined: boolean;
  /** False if only one of several nodes has responded. */
  hasQuorum: boolean;
  /** The addresses that have signed the transaction. */
  payers: string[];
  /** The transaction's timestamp, in ms. */
  signedAt: number;
  /** Units. */
  paidTo(address: string): number;
}

async function readyActions(): Promise<Actions> {
  const platform = await loadPlatform();
  await platform.readyApi();
  return platform.actions;
}

/** Whether the address has signed the post. Throws when no node has it. */
export async function isAuthor(address: string, postId: string): Promise<boolean> {
  return (await (await readyActions()).verifiedTransactions.author(postId)) === address;
}

/** Whether this device has sent the transaction and is still looking it up. If the user paid again now, both could be mined. */
const isPending = (actions: Pick<Actions, "getAccounts">, txId: string) =>
  Object.values(actions.getAccounts()).some((account) =>
    account.actions.value.some((action) => action.stage === "sent" && action.transaction === txId),
  );

/**
 * Null when no node knows the transaction. "unclear" when the nodes disagree, or when only one of several has responded
 * and doesn't know it. Throws when none responds.
 */
export async function findTransaction(
  txId: string,
  queue: Actions | Promise<Actions> = readyActions(),
): Promise<PaidTransaction | "unclear" | null> {
  const actions = await queue;
  const { known, confirmed, unknown, silent } = await lookUpAtAllNodes(
    actions.api,
    txId,
    actions.app.user.address.value,
  );
  if (!known && !unknown) throw new Error("no node has answered");
  const isSingleSource = known + unknown === 1 && silent > 0;
  if (unknown) return known || isSingleSource || isPending(actions, txId) ? "unclear" : null;
  const { verifiedTransactions } = actions;
  const payments = await verifiedTransactions.payments(txId);
  return {
    isMined: confirmed === known && !isSingleSource,
    hasQuorum: !isSingleSource,
    payers: await verifiedTransactions.signers(txId),
    signedAt: (await verifiedTransactions.transaction(txId)).nTime * 1000,
    paidTo: (address) => payments.reduce((sum, { to, units }) => (to === address ? sum + units : sum), 0),
  };
}
