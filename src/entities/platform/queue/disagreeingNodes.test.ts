/** Two honest nodes in trouble: no payment is made twice, or reported as failed and then mined. */
import { beforeEach, expect, test } from "vitest";
import { Transaction } from "#entities/platform/records/index";
import {
  address,
  chain,
  comment,
  disconnected,
  fund,
  hang,
  honest,
  minutes,
  nextReplies,
  openPage,
  publishUnlessSpent,
  registerAccount,
  rejectWith,
  secondNode,
  withhold,
} from "./testPages";
import type { Actions } from "./queue";

const SEND = "sendrawtransaction";
const friend = "PR7srzZt4EfcNb3s27grgmiG8aB9vYNV82";
const countReceived = () => chain.unspent([friend]).length;
let page: Actions;
const firstAction = () => page.addAccount(address).actions.value[0];

beforeEach(() => {
  registerAccount();
  fund(3);
  secondNode.reply = honest;
  page = openPage();
});

/** Pays one coin. Resolves to the action, or to the reason if it fails. */
function pay() {
  const payment = new Transaction();
  payment.source.set([address]);
  payment.reciever.set([{ address: friend, amount: 1 }]);
  payment.feemode.set("include");
  return page.addActionAndSendIfCan(payment, null, address).catch((code: unknown) => code);
}

/**
 * Both nodes withhold the payment and don't respond, until it is being refunded. Returns a function that publishes the
 * payment after all.
 */
async function payWithoutReply(): Promise<() => unknown> {
  const withheld: (() => unknown)[] = [];
  const withholdAndDisconnect = withhold(withheld, disconnected);
  nextReplies[SEND] = Array(999).fill(withholdAndDisconnect);
  secondNode.reply = (method, call) => (method === SEND ? withholdAndDisconnect(call) : call());
  void pay();
  await minutes(25);
  nextReplies[SEND] = [];
  secondNode.reply = honest;
  expect(firstAction().stage).toBe("refunding");
  return withheld[0];
}

test("a payment that one node refuses and the other accepts late does not fail", async () => {
  nextReplies[SEND] = [rejectWith(-25)];
  secondNode.reply = async (method, call) => {
    if (method === SEND) await new Promise((resolve) => setTimeout(resolve, 30_000));
    return call();
  };
  const paying = pay();
  await minutes(2);
  expect(await paying).toMatchObject({ rejected: null });
  expect(countReceived()).toBe(1);
});

test("a lost payment blocks the next one, though another transaction is sent in between", async () => {
  const publishPayment = await payWithoutReply();
  fund(5);
  await page.addAccount(address).loadUnspents();
  const { transaction } = await page.addActionAndSendIfCan(comment("hello"), null, address);
  chain.drop(transaction!);
  expect(await pay()).toBe("actions_inputs_not_updated");
  await minutes(0.5);
  publishUnlessSpent(publishPayment);
  chain.mine();
  await minutes(3);
  await pay();
  expect(countReceived()).toBe(1);
});

test("a payment that is being refunded counts as sent once one node has mined it, though the other doesn't know it", async () => {
  const publishPayment = await payWithoutReply();
  const { ttxid } = firstAction();
  publishPayment();
  chain.mine();
  secondNode.reply = (method, call, [txid]) => {
    if (method === "getrawtransaction" && txid === ttxid) return rejectWith(-5)();
    return call();
  };
  await minutes(8);
  expect(firstAction().stage).toBe("sent");
  expect(countReceived()).toBe(1);
});

test("a cancelled payment is refunded while its broadcast still hangs", async () => {
  nextReplies[SEND] = [hang];
  secondNode.reply = hang;
  void pay();
  await minutes(0.5);
  await page.cancelAction(address, firstAction().id);
  await minutes(0.1);
  chain.mine();
  const refund = page.addAccount(address).actions.value[1];
  expect(chain.unspent([address]).map(({ txid }) => txid)).toContain(refund.txid);
  expect(countReceived()).toBe(0);
});
