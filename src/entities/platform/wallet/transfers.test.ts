/** Transfers, against a chain that checks transactions like a node. */
import { describe, expect, test, vi } from "vitest";
import { bitcoin } from "#entities/platform/chain/index";
import {
  acceptAndReply,
  address as from,
  balanceOnChain,
  chain,
  disconnected,
  fund,
  hang,
  honest,
  loseReply,
  minutes,
  nextReplies,
  openPage,
  rejectWith,
  secondNode,
  storage,
  switchDevice,
  withhold,
} from "#entities/platform/queue/testPages";
import { Transaction } from "#entities/platform/records/index";
import type { Actions } from "#entities/platform/legacy";
import {
  failedTransfer,
  openTransfer,
  planTransfer,
  sendTransfer,
  unannouncedTransfers,
  type FeeMode,
} from "./transfers";

Object.assign(globalThis, { bitcoin, Transaction });

const COIN = 1e8;
const SEND = "sendrawtransaction";
const { publicKey } = bitcoin.ECPair.fromPrivateKey(new Uint8Array(32).fill(9));
const to = bitcoin.payments.p2pkh({ pubkey: publicKey }).address!;
/** A payment of one coin, as the sender sees it. */
const oneCoin = { to, amount: COIN };

const plan = (queue: Actions, coins: number, feeMode: FeeMode = "exclude") =>
  planTransfer(queue, { from, to }, Math.round(coins * COIN), feeMode);

async function pay(queue: Actions, coins: number, feeMode?: FeeMode) {
  return sendTransfer(queue, await plan(queue, coins, feeMode), { note: "thanks" });
}

/** Resolves to the reason if the payment fails. */
const resultOf = (sending: Promise<boolean>) => sending.catch((reason: unknown) => reason);

/** How many payments the receiver has, and what the sender's page says about them. */
const paymentsOf = (queue: Actions) => ({
  received: chain.unspent([to]).length,
  open: openTransfer(queue, from),
  failed: failedTransfer(queue, from),
  unannounced: unannouncedTransfers(queue, from),
});

const displayedBalance = (queue: Actions) => Math.round(queue.addAccount(from).actualBalance().total * COIN);

const minutesLater = (count: number, call: () => unknown) =>
  new Promise((resolve) => setTimeout(resolve, count * 60_000)).then(call);

describe("the sender pays exactly the displayed costs", () => {
  test.each<[string, number[], number, FeeMode, number]>([
    ["if the sender pays the fee", [5, 3, 1], 2, "exclude", 2 * COIN],
    ["if the receiver pays the fee", [5, 3, 1], 2, "include", 2 * COIN - 234_000],
    ["from several outputs", [0.5, 0.5, 0.5], 1.2, "exclude", 1.2 * COIN],
    ["for an amount without an exact binary fraction", [0.3, 0.3], 0.29, "exclude", 0.29 * COIN],
    ["for everything", [1.1, 2.2], 3.3, "include", 3.3 * COIN - 382_000],
    ["for everything but dust, which is added to the fee", [2.000007], 2, "include", 2 * COIN - 234_000],
  ])("%s", async (_case, coins, amount, feeMode, delivered) => {
    fund(...coins);
    const queue = openPage();
    const before = balanceOnChain(from);
    const offer = await plan(queue, amount, feeMode);
    expect(offer.delivered).toBe(Math.round(delivered));
    expect(await sendTransfer(queue, offer, {})).toBe(true);
    expect(balanceOnChain(to)).toBe(offer.delivered);
    expect(before - balanceOnChain(from)).toBe(offer.delivered + offer.fee);
  });

  test("even when the nodes list an output below its value", async () => {
    fund(10);
    const lie = (call: () => unknown) => (call() as object[]).map((output) => ({ ...output, amount: 0.2 }));
    nextReplies.txunspent = [lie, lie, lie, lie];
    const queue = openPage();
    const offer = await plan(queue, 0.1);
    expect(await sendTransfer(queue, offer, {})).toBe(true);
    expect(10 * COIN - balanceOnChain(from)).toBe(offer.delivered + offer.fee);
  });

  test("or nothing, when changed outputs would raise the fee", async () => {
    fund(1);
    const queue = openPage();
    const offer = { from, to, delivered: 1 * COIN - 200_500, fee: 200_000 };
    await expect(sendTransfer(queue, offer, {})).rejects.toBe("actions_feeChanged");
    await minutes(5);
    expect(paymentsOf(queue).received).toBe(0);
  });
});

test.each([
  [{ errors: ["Insufficient data or no feerate found"], blocks: 1 }],
  [{ feerate: "unknown" }],
  [{ feerate: 1e9 }],
])("the fee stays low though a node reports the rate %o", async (reply) => {
  fund(100);
  nextReplies.estimateSmartFee = [() => reply];
  await pay(openPage(), 1);
  expect(balanceOnChain(from)).toBeGreaterThan(98.9 * COIN);
});

test("a single proxy can't raise the fee", async () => {
  fund(100);
  const { fee } = await plan(openPage(), 1);
  nextReplies.estimateSmartFee = [() => ({ feerate: 0.0000124 })];
  secondNode.reply = honest;
  expect(await plan(openPage(), 1)).toMatchObject({ fee });
});

test.each([
  ["more than the balance", [1], 1, "actions_totalAmountSmaller_amount_fee"],
  ["from an empty account", [], 1, "actions_totalAmountSmaller_amount_fee"],
  ["too little", [1], 0.000007, "actions_amountTooSmall"],
  ["from too many small outputs", Array(400).fill(0.01), 3.5, "actions_tooManyInputs"],
])("nobody can pay %s", async (_case, coins, amount, code) => {
  fund(...coins);
  await expect(plan(openPage(), amount)).rejects.toBe(code);
});

test("refuses an invalid address", async () => {
  fund(1);
  const wrong = to.slice(0, -1) + (to.endsWith("a") ? "b" : "a");
  await expect(planTransfer(openPage(), { from, to: wrong }, COIN, "exclude")).rejects.toThrow();
});

describe("a payment is made once", () => {
  test("after a double tap", async () => {
    fund(5, 5);
    const queue = openPage();
    const offer = await plan(queue, 1);
    const taps = await Promise.allSettled([sendTransfer(queue, offer, {}), sendTransfer(queue, offer, {})]);
    await minutes(5);
    expect(taps.map(({ status }) => status)).toEqual(["fulfilled", "rejected"]);
    expect(paymentsOf(queue).received).toBe(1);
  });

  test("though another tab tries to pay meanwhile", async () => {
    fund(5, 5);
    const [queue, otherTab] = [openPage(), openPage()];
    nextReplies[SEND] = [(call) => minutesLater(0.3, call)];
    const sending = pay(queue, 1);
    await minutes(0.1);
    otherTab.readOtherTabs();
    expect(openTransfer(otherTab, from)).toMatchObject(oneCoin);
    const offer = { from, to, delivered: COIN, fee: 300_000 };
    await expect(sendTransfer(otherTab, offer, {})).rejects.toBe("actions_stillOpen");
    await minutes(5);
    expect(await sending).toBe(true);
    expect(paymentsOf(queue).received).toBe(1);
  });

  test("though the node's reply is lost", async () => {
    fund(5, 5);
    const queue = openPage();
    nextReplies[SEND] = [loseReply];
    const sending = pay(queue, 1);
    await minutes(1);
    expect(await sending).toBe(true);
    expect(paymentsOf(queue)).toMatchObject({ received: 1, open: null });
  });

  test("though the node's reply is lost, and all nodes are offline for a while", async () => {
    fund(5, 5);
    const queue = openPage();
    nextReplies[SEND] = [loseReply];
    nextReplies.getrawtransaction = Array(3).fill(disconnected);
    const sending = pay(queue, 1);
    await minutes(1);
    expect(await sending).toBe(false);
    expect(paymentsOf(queue).open).toMatchObject(oneCoin);
    await minutes(3);
    const unannounced = [{ ...oneCoin, message: { note: "thanks" } }];
    expect(paymentsOf(queue)).toMatchObject({ received: 1, open: null, unannounced });
  });

  test("though the node refuses it because it has it already", async () => {
    fund(5, 4);
    const queue = openPage();
    nextReplies[SEND] = [acceptAndReply(rejectWith(18))];
    const sending = pay(queue, 1);
    await minutes(1);
    expect(await sending).toBe(true);
    expect(paymentsOf(queue).received).toBe(1);
  });

  test.each<[string, (queue: Actions) => Actions]>([
    ["the page is opened again the next day", (queue) => reopenLater(queue, 24)],
    ["the page is opened again after the clock was set back", (queue) => reopenLater(queue, -24)],
    [
      "the account signs out and in",
      (queue) => {
        queue.removeAccount(from);
        queue.addAccount(from);
        return queue;
      },
    ],
  ])("though %s before its outcome is known", async (_case, comeBack) => {
    fund(5, 4);
    const first = openPage();
    nextReplies[SEND] = [acceptAndReply(() => minutesLater(1, disconnected))];
    void pay(first, 1);
    await minutes(0.01);
    const queue = comeBack(first);
    expect(paymentsOf(queue).open).toMatchObject(oneCoin);
    await minutes(5);
    expect(paymentsOf(queue)).toMatchObject({ received: 1, open: null, unannounced: [oneCoin] });
  });

  function reopenLater(queue: Actions, hours: number): Actions {
    queue.destroy();
    vi.setSystemTime(Date.now() + hours * 3_600_000);
    return openPage();
  }

  test("though the clock is set back while another tab is open", async () => {
    fund(5, 4);
    const [queue, otherTab] = [openPage(), openPage()];
    const offer = await plan(queue, 1);
    nextReplies.txunspent = [(call) => minutesLater(0.1, call)];
    const result = resultOf(sendTransfer(queue, offer, {}));
    await minutes(0.01);
    otherTab.readOtherTabs();
    vi.setSystemTime(Date.now() - 20_000);
    await minutes(0.2);
    otherTab.save();
    queue.readOtherTabs();
    await minutes(1);
    expect(await result).toBe(true);
    expect(paymentsOf(otherTab)).toMatchObject({ received: 1, unannounced: [oneCoin] });
  });

  test("though another tab has seen a failed attempt before", async () => {
    fund(5, 4);
    const [queue, otherTab] = [openPage(), openPage()];
    const offer = await plan(queue, 1);
    nextReplies.txunspent = [() => minutesLater(0.1, disconnected)];
    const firstResult = resultOf(sendTransfer(queue, offer, {}));
    await minutes(0.01);
    otherTab.readOtherTabs();
    await minutes(0.1);
    expect(await firstResult).toBe("actions_inputs_not_updated");
    const secondResult = resultOf(sendTransfer(queue, offer, {}));
    await minutes(5);
    expect(await secondResult).toBe(true);
    expect(paymentsOf(queue).received).toBe(1);
  });
});

const carryOut = (call: () => unknown) => call();
test.each([
  ["once, though the page closes before the node has replied", { [SEND]: [acceptAndReply(hang)] }, 1],
  ["once, though the page closes before the node has received it", { [SEND]: [hang] }, 1],
  ["never, if the page closes and no node ever receives it", { [SEND]: [hang, ...Array(999).fill(disconnected)] }, 0],
  ["never, if the page closes before it is signed", { txunspent: [carryOut, carryOut, hang] }, 0],
])("a payment is made %s", async (_when, replies, expected) => {
  fund(5, 5);
  const closedPage = openPage();
  Object.assign(nextReplies, replies);
  pay(closedPage, 1).catch(() => {}); // the page is closed by then
  await minutes(0.01);
  closedPage.destroy();

  const queue = openPage();
  expect(paymentsOf(queue).open).toMatchObject(oneCoin);
  await minutes(5);
  chain.mine();
  await minutes(60);
  nextReplies[SEND] = []; // otherwise the refund would fail, too
  await minutes(3);
  chain.mine();
  await minutes(2);
  const { received, open, failed, unannounced } = paymentsOf(queue);
  expect({ received, open }).toEqual({ received: expected, open: null });
  expect(unannounced).toHaveLength(expected);
  expect(failed).toEqual(expected ? null : expect.objectContaining(oneCoin));
  failed?.acknowledge();
  expect(paymentsOf(queue).failed).toBeNull();
});

describe("a payment is not sent later", () => {
  test("if it isn't signed in time, but the next one is sent", async () => {
    fund(5, 5);
    const queue = openPage();
    const offer = await plan(queue, 1);
    nextReplies.txunspent = [(call) => minutesLater(0.5, call)];
    const result = resultOf(sendTransfer(queue, offer, {}));
    await minutes(0.4);
    expect(await result).toBe("actions_rejectedByTime");
    expect(paymentsOf(queue)).toMatchObject({ open: null, failed: null });
    const next = sendTransfer(queue, offer, {});
    await minutes(5);
    expect(await next).toBe(true);
    expect(paymentsOf(queue).received).toBe(1);
  });

  test("if the device slept after the click", async () => {
    fund(5, 4);
    const queue = openPage();
    const offer = await plan(queue, 1);
    const sleepBeforeReply = (call: () => unknown) => {
      vi.setSystemTime(Date.now() + 90 * 60_000); // no timer runs meanwhile
      return call();
    };
    nextReplies.txunspent = [sleepBeforeReply];
    await expect(sendTransfer(queue, offer, {})).rejects.toBe("actions_rejectedByTime");
    await minutes(100);
    expect(paymentsOf(queue).received).toBe(0);
  });

  test("if no node was reachable", async () => {
    fund(5, 5);
    const queue = openPage();
    const offer = await plan(queue, 1);
    nextReplies.txunspent = [disconnected];
    await expect(sendTransfer(queue, offer, {})).rejects.toBe("actions_inputs_not_updated");
    await minutes(60);
    expect(paymentsOf(queue).received).toBe(0);
  });

  test("if it can't be stored", async () => {
    fund(5, 4);
    vi.spyOn(storage, "set").mockImplementation(() => expect.fail("full"));
    const queue = openPage();
    await expect(pay(queue, 1)).rejects.toBe("actions_notStored");
    await minutes(5);
    expect(paymentsOf(queue).received).toBe(0);
  });
});

test("a payment is not reported as sent after an inconclusive reply", async () => {
  fund(5, 4);
  const queue = openPage();
  nextReplies[SEND] = Array(99).fill(() => ({}));
  const sending = pay(queue, 1);
  await minutes(1);
  expect(await sending).toBe(false);
  expect(paymentsOf(queue).unannounced).toEqual([]);
});

describe("a payment is reported as failed only when that is certain", () => {
  /** A hostile node can keep a payment whatever it replies. */
  test.each([
    ["refused", rejectWith(261)],
    ["cancelled", disconnected],
  ])("it was %s, and a node keeps it: it fails once its refund is mined", async (end, reply) => {
    fund(5, 4);
    const queue = openPage();
    const withheld: (() => unknown)[] = [];
    nextReplies[SEND] = [withhold(withheld, reply)];
    const sending = pay(queue, 1);
    await minutes(0.01);
    if (end === "cancelled") await queue.cancelAction(from, openTransfer(queue, from)!.id);
    await minutes(2);
    expect(await sending).toBe(false);
    expect(paymentsOf(queue)).toMatchObject({ open: { ...oneCoin, isRefunding: true }, failed: null });
    expect(withheld[0]).toThrow("missing or spent");
    await expect(pay(queue, 1)).rejects.toBe("actions_inputs_not_updated");

    chain.mine();
    await minutes(2);
    expect(paymentsOf(queue)).toMatchObject({ open: null, failed: oneCoin });
    expect(balanceOnChain(from)).toBeGreaterThan(8.99 * COIN);
    expect(await pay(queue, 1)).toBe(true);
    expect(paymentsOf(queue).received).toBe(1);
  });

  test("it is mined while its refund hangs: the balance counts only one of them", async () => {
    fund(5, 4);
    const queue = openPage();
    const withheld: (() => unknown)[] = [];
    nextReplies[SEND] = Array(9).fill(withhold(withheld, hang));
    secondNode.reply = (method, call) => (method === SEND ? hang() : call());
    void pay(queue, 1);
    await minutes(0.1);
    await queue.cancelAction(from, openTransfer(queue, from)!.id);
    await minutes(0.1);
    withheld[0]();
    chain.mine();
    await queue.addAccount(from).loadUnspents();
    expect(withheld).toHaveLength(2); // the payment and its refund
    expect(displayedBalance(queue)).toBe(balanceOnChain(from));
  });

  test("it is mined before its refund: it counts as sent", async () => {
    fund(5, 4);
    const closedPage = openPage();
    const withheld: (() => unknown)[] = [];
    nextReplies[SEND] = Array(999).fill(withhold(withheld, disconnected));
    void pay(closedPage, 1);
    await minutes(25);
    expect(paymentsOf(closedPage).open).toMatchObject({ to, isRefunding: true });
    closedPage.destroy();

    nextReplies[SEND] = [];
    withheld[0]();
    const queue = openPage();
    await minutes(3);
    chain.mine();
    await minutes(3);
    expect(paymentsOf(queue)).toMatchObject({ received: 1, open: null, failed: null, unannounced: [oneCoin] });
  });

  test.each([
    ["", false],
    [", and one of two nodes is silent", true],
  ])("it fails when its inputs are spent on another device%s", async (_case, isOneSilent) => {
    fund(5);
    const closedPage = openPage();
    await pay(closedPage, 1);
    chain.drop(unannouncedTransfers(closedPage, from)[0].txId);
    closedPage.destroy();

    const returnToDevice = switchDevice();
    const otherDevice = openPage();
    await pay(otherDevice, 2);
    otherDevice.destroy();
    chain.mine();

    returnToDevice();
    if (isOneSilent) secondNode.reply = disconnected;
    const queue = openPage();
    await minutes(25);
    expect(paymentsOf(queue).failed).toMatchObject(oneCoin);
    await queue.addAccount(from).loadUnspents();
    expect(displayedBalance(queue)).toBe(balanceOnChain(from));
    expect(balanceOnChain(to)).toBe(2 * COIN);
  });
});

describe("while one of two nodes doesn't respond", () => {
  /**
   * Pays, and cancels the payment. The node that responds replies to it with `replyToPayment`, and to all later transactions
   * with `replyToRefund`. Returns a function that publishes the payment after all.
   */
  async function payAndCancel(
    queue: Actions,
    replyToRefund: (call: () => unknown) => unknown,
    replyToPayment: typeof loseReply = disconnected,
  ) {
    let publish = () => {};
    secondNode.reply = disconnected;
    const keepPayment = (call: () => unknown) => {
      publish = () => void call();
      return replyToPayment(call);
    };
    nextReplies[SEND] = [keepPayment, ...Array(9).fill(replyToRefund)];
    void pay(queue, 1);
    await minutes(0.1);
    await queue.cancelAction(from, openTransfer(queue, from)!.id);
    await minutes(0.1);
    return publish;
  }

  test("the next payment waits until the refund of the first is mined", async () => {
    fund(5, 4);
    const queue = openPage();
    const publishFirst = await payAndCancel(queue, (call) => call());
    await expect(pay(queue, 1)).rejects.toBe("actions_inputs_not_updated");
    chain.mine();
    await minutes(2);
    expect(paymentsOf(queue)).toMatchObject({ open: null, failed: oneCoin });
    expect(await pay(queue, 1)).toBe(true);
    expect(paymentsOf(queue).received).toBe(1);
    expect(publishFirst).toThrow("missing or spent");

    failedTransfer(queue, from)!.acknowledge();
    chain.mine();
    secondNode.reply = honest;
    await minutes(60);
    expect(paymentsOf(queue).failed).toBeNull();
    expect(displayedBalance(queue)).toBe(balanceOnChain(from));
  });

  test("a cancelled payment that the other node has accepted goes on", async () => {
    fund(5, 4);
    const queue = openPage();
    nextReplies.getrawtransaction = [disconnected];
    await payAndCancel(queue, (call) => call(), loseReply);
    await minutes(2);
    expect(paymentsOf(queue)).toMatchObject({ received: 1, open: null, unannounced: [oneCoin] });
  });

  test("a cancelled payment is mined, though the other node lists its refund: the next payment is not mined", async () => {
    fund(5, 4);
    const queue = openPage();
    const { actions } = queue.addAccount(from);
    const withheld: (() => unknown)[] = [];
    const withholdAndConfirm = withhold(withheld, () => actions.value.findLast(({ ttxid }) => ttxid)!.ttxid);
    const publishFirst = await payAndCancel(queue, withholdAndConfirm);

    // the node withholds the refund, but lists its output and returns its transaction
    const refund = actions.value[1];
    const refunded = { ...refund.inputs[0], ...refund.outputs[0], txid: refund.txid, vout: 0 };
    const isUnspent = ({ amount }: { amount: number }) => amount !== 5;
    fund(9);
    nextReplies.txunspent = Array(99).fill((call: () => (typeof refunded)[]) => [
      ...call().filter(isUnspent),
      refunded,
    ]);
    nextReplies.proof = Array(99).fill((call: () => unknown) => {
      try {
        return call();
      } catch {
        return refund.hex;
      }
    });
    await queue.addAccount(from).loadUnspents();
    expect(await pay(queue, 1)).toBe(true);

    publishFirst();
    expect(withheld).toHaveLength(2); // the refund and the next payment
    for (const publish of withheld) expect(publish).toThrow("missing or spent");
    for (const method in nextReplies) nextReplies[method] = [];
    secondNode.reply = honest;
    chain.mine();
    await minutes(90);
    expect(paymentsOf(queue)).toMatchObject({ received: 1, failed: { to }, unannounced: [{ to }] });
    expect(displayedBalance(queue)).toBe(balanceOnChain(from));
  });
});

test("the receiver is informed by one tab only", async () => {
  fund(5);
  const [queue, otherTab] = [openPage(), openPage()];
  await pay(queue, 1);
  chain.mine();
  await minutes(3);
  otherTab.readOtherTabs();
  unannouncedTransfers(queue, from)[0].acknowledge();
  otherTab.readOtherTabs();
  otherTab.save();
  for (const page of [otherTab, openPage()]) expect(unannouncedTransfers(page, from)).toEqual([]);
});

test("a payment that a node withholds is sent in the end, though the node reports it as mined", async () => {
  fund(5);
  const queue = openPage();
  secondNode.reply = (method, call) => (method === SEND ? disconnected() : call());
  let withheldId = "";
  nextReplies[SEND] = Array(999).fill(() => {
    withheldId ||= queue.addAccount(from).actions.value[0].ttxid!;
    return withheldId;
  });
  const reportAsMined = () => ({ txid: withheldId, confirmations: 9, vin: [], vout: [] });
  nextReplies.getrawtransaction = Array(999).fill(reportAsMined);
  expect(await pay(queue, 1)).toBe(true);
  await minutes(40);
  expect(balanceOnChain(to)).toBe(0);
  secondNode.reply = honest;
  await minutes(2);
  expect(balanceOnChain(to)).toBe(COIN);
});

test.each([0, -20, 20])(
  "a payment that the network has lost is mined in the end, even if the clock is set by %i hours",
  async (hours) => {
    fund(5);
    const queue = openPage();
    await pay(queue, 1);
    chain.drop(unannouncedTransfers(queue, from)[0].txId);
    vi.setSystemTime(Date.now() + hours * 3_600_000);
    nextReplies.getrawtransaction = Array(10).fill(disconnected);
    await minutes(30);
    expect(balanceOnChain(to)).toBe(COIN);
    expect(paymentsOf(queue).failed).toBeNull();
  },
);

test("the balance includes unconfirmed change, which can't be spent yet", async () => {
  fund(5, 3);
  const queue = openPage();
  let left = 8 * COIN;
  for (const amount of [4, 2]) {
    const { delivered, fee } = await plan(queue, amount);
    left -= delivered + fee;
    await pay(queue, amount);
    expect(displayedBalance(queue)).toBe(left);
    await queue.addAccount(from).loadUnspents();
    expect(displayedBalance(queue)).toBe(left);
  }
  await expect(plan(queue, 0.5)).rejects.toBe("actions_totalAmountSmaller_amount_fee_wait");
  chain.mine();
  await minutes(2);
  expect(displayedBalance(queue)).toBe(balanceOnChain(from));
  expect(paymentsOf(queue).received).toBe(2);
});
