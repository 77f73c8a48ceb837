/** Two honest nodes in trouble: no payment is made twice, or reported as failed and then mined. */
import { beforeEach, expect, test } from "vitest";
import { Comment, Transaction, UserInfo } from "#entities/platform/records/index";
import {
  address,
  chain,
  disconnected,
  disturb,
  fund,
  hang,
  minutes,
  openPage,
  rejectWith,
  second,
  withhold,
} from "./testPages";
import type { Actions } from "./queue";

const SEND = "sendrawtransaction";
const friend = "PR7srzZt4EfcNb3s27grgmiG8aB9vYNV82";
const received = () => chain.unspent([friend]).length;
let held: (() => unknown)[];
let page: Actions;

beforeEach(() => {
  const profile = new UserInfo();
  profile.name.set("Alice");
  profile.keys.set(Array(12).fill("key"));
  chain.publish(address, { kind: "userInfo", data: profile.export() });
  fund(3);
  held = [];
  second.answer = (_method, call) => call();
  page = openPage();
});

function pay() {
  const payment = new Transaction();
  payment.source.set([address]);
  payment.reciever.set([{ address: friend, amount: 1 }]);
  payment.feemode.set("include");
  return page.addActionAndSendIfCan(payment, null, address).catch((code: unknown) => code);
}

/** Both nodes withhold the payment and don't respond. */
async function payWithoutReply(): Promise<void> {
  const lose = withhold(held, disconnected);
  disturb[SEND] = Array(999).fill(lose);
  second.answer = (method, call) => (method === SEND ? lose(call) : call());
  void pay();
  await minutes(25);
  disturb[SEND] = [];
  second.answer = (_method, call) => call();
  expect(page.addAccount(address).actions.value[0].stage).toBe("refunding");
}

function publishLate(): void {
  try {
    held[0]();
  } catch {} // it refuses what conflicts with another
  chain.mine();
}

test("a payment that one node refuses and the other accepts late does not fail", async () => {
  disturb[SEND] = [rejectWith(-25)];
  second.answer = async (method, call) => {
    if (method === SEND) await new Promise((resolve) => setTimeout(resolve, 30_000));
    return call();
  };
  const paid = pay();
  await minutes(2);
  expect([received(), (await paid) as object]).toMatchObject([1, { rejected: null }]);
});

test("a lost payment blocks the next one, though another transaction is sent in between", async () => {
  await payWithoutReply();
  fund(5);
  await page.addAccount(address).loadUnspents();
  const comment = new Comment("a".repeat(64));
  comment.message.set("hello");
  const { transaction } = await page.addActionAndSendIfCan(comment, null, address);
  chain.drop(transaction!);
  expect(await pay()).toBe("actions_inputs_not_updated");
  await minutes(0.5);
  publishLate();
  await minutes(3);
  await pay();
  expect(received()).toBe(1);
});

test("a failed payment that one node has mined is completed, though the other still lists its inputs", async () => {
  await payWithoutReply();
  const [{ ttxid }] = page.addAccount(address).actions.value;
  held[0]();
  chain.mine();
  second.answer = (method, call, [txid]) => {
    if (method === "getrawtransaction" && txid === ttxid) return rejectWith(-5)();
    return call();
  };
  await minutes(8);
  expect([received(), page.addAccount(address).actions.value[0].stage]).toEqual([1, "sent"]);
});

test("a cancelled payment is refunded while its broadcast still hangs", async () => {
  disturb[SEND] = [hang];
  second.answer = hang;
  void pay();
  await minutes(0.5);
  const account = page.addAccount(address);
  await page.cancelAction(address, account.actions.value[0].id);
  await minutes(0.1);
  chain.mine();
  expect([received(), chain.unspent([address]).map(({ txid }) => txid)]).toEqual([
    0,
    expect.arrayContaining([account.actions.value[1].txid]),
  ]);
});
