/** Transfers, against a chain that checks transactions like a node. */
import { describe, expect, test, vi } from "vitest";
import { bitcoin } from "#entities/platform/chain/index";
import {
  acceptAndReply,
  address as from,
  chain,
  disconnected,
  disturb,
  fund,
  hang,
  loseAnswer,
  minutes,
  openPage,
  rejectWith,
  second,
  storage,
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

const held = (address: string) => chain.unspent([address]).reduce((sum, { value }) => sum + value, 0);
const plan = (queue: Actions, coins: number, feeMode: FeeMode = "exclude") =>
  planTransfer(queue, { from, to }, Math.round(coins * COIN), feeMode);
async function pay(queue: Actions, coins: number, feeMode?: FeeMode) {
  return sendTransfer(queue, await plan(queue, coins, feeMode), { note: "thanks" });
}

const minutesLater = (count: number, call: () => unknown) =>
  new Promise((resolve) => setTimeout(resolve, count * 60_000)).then(call);
/** No node gets the payment, so it fails and is being refunded. Returns a function that publishes it after all. */
async function lose(queue: Actions): Promise<() => void> {
  const kept: (() => unknown)[] = [];
  disturb[SEND] = Array(999).fill(withhold(kept, disconnected));
  void pay(queue, 1);
  await minutes(25);
  disturb[SEND] = [];
  expect(openTransfer(queue, from)).toMatchObject({ to, isRefunding: true });
  return () => void kept[0]();
}
const payments = () => chain.unspent([to]).length;
const balance = (queue: Actions) => Math.round(queue.addAccount(from).actualBalance().total * COIN);

describe("pays exactly the displayed amount", () => {
  test.each<[string, number[], number, FeeMode, number]>([
    ["the sender pays the fee", [5, 3, 1], 2, "exclude", 2 * COIN],
    ["the receiver pays the fee", [5, 3, 1], 2, "include", 2 * COIN - 234_000],
    ["from several outputs", [0.5, 0.5, 0.5], 1.2, "exclude", 1.2 * COIN],
    ["an amount without an exact binary fraction", [0.3, 0.3], 0.29, "exclude", 0.29 * COIN],
    ["everything", [1.1, 2.2], 3.3, "include", 3.3 * COIN - 382_000],
    ["everything but dust, which is added to the fee", [2.000007], 2, "include", 2 * COIN - 234_000],
  ])("%s", async (_case, coins, amount, feeMode, delivered) => {
    fund(...coins);
    const queue = openPage();
    const before = held(from);
    const offer = await plan(queue, amount, feeMode);
    expect(offer.delivered).toBe(Math.round(delivered));
    expect(await sendTransfer(queue, offer, {})).toBe(true);
    expect([held(to), before - held(from)]).toEqual([offer.delivered, offer.delivered + offer.fee]);
  });

  test.each([
    [{ errors: ["Insufficient data or no feerate found"], blocks: 1 }],
    [{ feerate: "unknown" }],
    [{ feerate: 1e9 }],
  ])("a node that reports the fee rate %o causes hardly any cost", async (answer) => {
    fund(100);
    disturb.estimateSmartFee = [() => answer];
    const queue = openPage();
    await pay(queue, 1);
    expect(held(from)).toBeGreaterThan(98.9 * COIN);
  });

  test("a single proxy can't raise the fee", async () => {
    fund(100);
    const { fee } = await plan(openPage(), 1);
    disturb.estimateSmartFee = [() => ({ feerate: 0.0000124 })];
    second.answer = (_method, call) => call();
    expect(await plan(openPage(), 1)).toMatchObject({ fee });
  });

  test("even when the nodes list an output below its value", async () => {
    fund(10);
    const lie = (call: () => unknown) => (call() as object[]).map((output) => ({ ...output, amount: 0.2 }));
    disturb.txunspent = [lie, lie, lie, lie];
    const queue = openPage();
    const offer = await plan(queue, 0.1);
    expect(await sendTransfer(queue, offer, {})).toBe(true);
    expect(10 * COIN - held(from)).toBe(offer.delivered + offer.fee);
  });

  test("pays nothing when changed outputs would raise the fee", async () => {
    fund(1);
    const queue = openPage();
    const offer = { from, to, delivered: 1 * COIN - 200_500, fee: 200_000 };
    await expect(sendTransfer(queue, offer, {})).rejects.toBe("actions_feeChanged");
    await minutes(5);
    expect(payments()).toBe(0);
  });
});

test.each([
  ["more than the balance", [1], 1, "actions_totalAmountSmaller_amount_fee"],
  ["an empty account", [], 1, "actions_totalAmountSmaller_amount_fee"],
  ["too small", [1], 0.000007, "actions_amountTooSmall"],
  ["too many small outputs", Array(400).fill(0.01), 3.5, "actions_tooManyInputs"],
])("refused: %s", async (_case, coins, amount, code) => {
  fund(...coins);
  await expect(plan(openPage(), amount)).rejects.toBe(code);
});

test("refuses an invalid address", async () => {
  fund(1);
  const wrong = to.slice(0, -1) + (to.endsWith("a") ? "b" : "a");
  await expect(planTransfer(openPage(), { from, to: wrong }, COIN, "exclude")).rejects.toThrow();
});

describe("paid once", () => {
  const passes = (call: () => unknown) => call();

  test("a double tap", async () => {
    fund(5, 5);
    const queue = openPage();
    const offer = await plan(queue, 1);
    const taps = await Promise.allSettled([sendTransfer(queue, offer, {}), sendTransfer(queue, offer, {})]);
    await minutes(5);
    expect([taps.map(({ status }) => status), payments()]).toEqual([["fulfilled", "rejected"], 1]);
  });

  test("with a second tab", async () => {
    fund(5, 5);
    const [queue, other] = [openPage(), openPage()];
    disturb[SEND] = [(call) => new Promise((resolve) => setTimeout(() => resolve(call()), 20_000))];
    const sending = pay(queue, 1);
    await minutes(0.1);
    other.readOtherTabs();
    expect(openTransfer(other, from)).toMatchObject({ to, amount: COIN });
    await expect(sendTransfer(other, { from, to, delivered: COIN, fee: 300_000 }, {})).rejects.toBe(
      "actions_stillOpen",
    );
    await minutes(5);
    expect([await sending, payments()]).toEqual([true, 1]);
  });

  test("without a reply", async () => {
    fund(5, 5);
    const queue = openPage();
    disturb[SEND] = [loseAnswer];
    const sending = pay(queue, 1);
    await minutes(1);
    expect([await sending, payments(), openTransfer(queue, from)]).toEqual([true, 1, null]);
  });

  test("without a reply, and with all nodes offline for a while", async () => {
    fund(5, 5);
    const queue = openPage();
    disturb[SEND] = [loseAnswer];
    disturb.getrawtransaction = Array(3).fill(disconnected);
    const sending = pay(queue, 1);
    await minutes(1);
    expect(await sending).toBe(false);
    expect(openTransfer(queue, from)).toMatchObject({ to, amount: COIN });
    await minutes(3);
    expect([payments(), openTransfer(queue, from)]).toEqual([1, null]);
    expect(unannouncedTransfers(queue, from)).toMatchObject([{ to, amount: COIN, message: { note: "thanks" } }]);
  });

  test.each([
    ["before the node has replied", { [SEND]: [acceptAndReply(hang)] }, 1],
    ["before the node has received it", { [SEND]: [hang] }, 1],
    ["and the node never receives it", { [SEND]: [hang, ...Array(999).fill(disconnected)] }, 0],
    ["before there is a transaction", { txunspent: [passes, passes, hang] }, 0],
  ])("the page closes %s", async (_when, answers, expected) => {
    fund(5, 5);
    const first = openPage();
    Object.assign(disturb, answers);
    pay(first, 1).catch(() => {}); // the page is closed by then
    await minutes(0.01);
    first.destroy();

    const second = openPage();
    expect(openTransfer(second, from)).toMatchObject({ to, amount: COIN });
    await minutes(5);
    chain.mine();
    await minutes(60);
    disturb[SEND] = [];
    await minutes(3);
    chain.mine();
    await minutes(2);
    expect([payments(), openTransfer(second, from)]).toEqual([expected, null]);
    expect(unannouncedTransfers(second, from)).toHaveLength(expected);
    const lost = failedTransfer(second, from);
    lost?.acknowledge();
    const reported = [lost, failedTransfer(second, from)];
    expect(reported).toEqual([expected ? null : expect.objectContaining({ to, amount: COIN }), null]);
  });

  test("a transfer that is not signed in time is never sent, and the next one is", async () => {
    fund(5, 5);
    const queue = openPage();
    const offer = await plan(queue, 1);
    disturb.txunspent = [(call) => minutesLater(0.5, call)];
    const refused = expect(sendTransfer(queue, offer, {})).rejects.toBe("actions_rejectedByTime");
    await minutes(0.4);
    await refused;
    expect([openTransfer(queue, from), failedTransfer(queue, from)]).toEqual([null, null]);
    const next = sendTransfer(queue, offer, {});
    await minutes(5);
    expect([await next, payments()]).toEqual([true, 1]);
  });

  test("a transfer that reached no node is not sent later", async () => {
    fund(5, 5);
    const queue = openPage();
    const offer = await plan(queue, 1);
    disturb.txunspent = [disconnected];
    await expect(sendTransfer(queue, offer, {})).rejects.toBe("actions_inputs_not_updated");
    await minutes(60);
    expect(payments()).toBe(0);
  });
});

describe("paid once, also when", () => {
  /** The returned object gets the result once there is one. */
  function follow(sending: Promise<boolean>) {
    const result: { end?: unknown } = {};
    sending.then(
      (isOut) => (result.end = isOut),
      (failure: unknown) => (result.end = failure),
    );
    return result;
  }
  function reopen(queue: Actions, hoursLater: number): Actions {
    queue.destroy();
    vi.setSystemTime(Date.now() + hoursLater * 3_600_000);
    return openPage();
  }

  function signOutAndIn(queue: Actions): Actions {
    queue.removeAccount(from);
    queue.addAccount(from);
    return queue;
  }

  test("the node refuses it because it has it already", async () => {
    fund(5, 4);
    disturb[SEND] = [acceptAndReply(rejectWith(18))];
    const sending = pay(openPage(), 1);
    await minutes(1);
    expect([await sending, payments()]).toEqual([true, 1]);
  });

  test("a reply is inconclusive: the transfer is not reported as sent", async () => {
    fund(5, 4);
    const queue = openPage();
    disturb[SEND] = Array(99).fill(() => ({}));
    const sending = pay(queue, 1);
    await minutes(1);
    expect([await sending, unannouncedTransfers(queue, from)]).toEqual([false, []]);
  });

  test("the device slept after the click: it is not sent", async () => {
    fund(5, 4);
    const queue = openPage();
    const offer = await plan(queue, 1);
    disturb.txunspent = [(call) => minutesLater(90, call)];
    const sending = follow(sendTransfer(queue, offer, {}));
    await minutes(100);
    expect([sending.end, payments()]).toEqual(["actions_rejectedByTime", 0]);
  });

  test("nothing can be stored: it is not sent", async () => {
    fund(5, 4);
    vi.spyOn(storage, "set").mockImplementation(() => expect.fail("full"));
    await expect(pay(openPage(), 1)).rejects.toBe("actions_notStored");
    await minutes(5);
    expect(payments()).toBe(0);
  });

  test.each<[string, (queue: Actions) => Actions]>([
    ["the page is opened again the next day", (queue) => reopen(queue, 24)],
    ["the clock is set back", (queue) => reopen(queue, -24)],
    ["the account signs out and in", signOutAndIn],
  ])("%s before its end is known", async (_case, comeBack) => {
    fund(5, 4);
    const first = openPage();
    disturb[SEND] = [acceptAndReply(() => minutesLater(1, disconnected))];
    void pay(first, 1);
    await minutes(0.01);
    const queue = comeBack(first);
    expect(openTransfer(queue, from)).toMatchObject({ to, amount: COIN });
    await minutes(5);
    expect([openTransfer(queue, from), unannouncedTransfers(queue, from).length, payments()]).toEqual([null, 1, 1]);
  });

  test("the clock is set back while another tab is open", async () => {
    fund(5, 4);
    const [queue, other] = [openPage(), openPage()];
    const offer = await plan(queue, 1);
    disturb.txunspent = [(call) => minutesLater(0.1, call)];
    const sending = follow(sendTransfer(queue, offer, {}));
    await minutes(0.01);
    other.readOtherTabs();
    vi.setSystemTime(Date.now() - 20_000);
    await minutes(0.2);
    other.save();
    queue.readOtherTabs();
    await minutes(1);
    expect([sending.end, payments(), unannouncedTransfers(other, from).length]).toEqual([true, 1, 1]);
  });

  test("another tab saw it begin, and it was refused and repeated", async () => {
    fund(5, 4);
    const [queue, other] = [openPage(), openPage()];
    const offer = await plan(queue, 1);
    disturb.txunspent = [() => minutesLater(0.1, disconnected)];
    const first = follow(sendTransfer(queue, offer, {}));
    await minutes(0.01);
    other.readOtherTabs();
    await minutes(0.1);
    expect(first.end).toBe("actions_inputs_not_updated");
    const second = follow(sendTransfer(queue, offer, {}));
    await minutes(5);
    expect([second.end, payments()]).toEqual([true, 1]);
  });
});

describe("a payment is reported as failed only when that is certain", () => {
  /** A hostile node can keep a payment whatever it replies. */
  test.each([
    ["refused", rejectWith(261)],
    ["cancelled", disconnected],
  ])("it was %s, and a node keeps it", async (end, answer) => {
    fund(5, 4);
    const queue = openPage();
    const kept: (() => unknown)[] = [];
    disturb[SEND] = [withhold(kept, answer)];
    const sending = pay(queue, 1);
    await minutes(0.01);
    if (end === "cancelled") await queue.cancelAction(from, openTransfer(queue, from)!.id);
    await minutes(2);
    expect([await sending, openTransfer(queue, from), failedTransfer(queue, from)]).toMatchObject([
      false,
      { to, amount: COIN, isRefunding: true },
      null,
    ]);
    expect(kept[0]).toThrow("missing or spent");
    await expect(pay(queue, 1)).rejects.toBe("actions_inputs_not_updated");
    chain.mine();
    await minutes(2);
    expect([openTransfer(queue, from), failedTransfer(queue, from)]).toMatchObject([null, { to, amount: COIN }]);
    expect(held(from)).toBeGreaterThan(8.99 * COIN);
    expect([await pay(queue, 1), payments()]).toEqual([true, 1]);
  });

  test("it is mined while its refund hangs: the balance counts only one of them", async () => {
    fund(5, 4);
    const queue = openPage();
    const hanging: (() => unknown)[] = [];
    disturb[SEND] = Array(9).fill(withhold(hanging, hang));
    second.answer = (method, call) => (method === SEND ? hang() : call());
    void pay(queue, 1);
    await minutes(0.1);
    await queue.cancelAction(from, openTransfer(queue, from)!.id);
    await minutes(0.1);
    hanging[0]();
    chain.mine();
    await queue.addAccount(from).loadUnspents();
    expect([hanging.length, balance(queue)]).toEqual([2, held(from)]);
  });

  test("it is mined before its refund: it counts as sent", async () => {
    fund(5, 4);
    const first = openPage();
    const arrive = await lose(first);
    first.destroy();
    arrive();
    const queue = openPage();
    await minutes(3);
    chain.mine();
    await minutes(3);
    expect([openTransfer(queue, from), failedTransfer(queue, from), payments()]).toEqual([null, null, 1]);
    expect(unannouncedTransfers(queue, from)).toMatchObject([{ to, amount: COIN }]);
  });

  test.each(["", ", and one of two nodes is silent"])("its inputs are spent on another device%s", async (isAlone) => {
    fund(5);
    const queue = openPage();
    await pay(queue, 1);
    const here = [...storage];
    chain.drop(unannouncedTransfers(queue, from)[0].txId);
    queue.destroy();
    storage.clear();
    const device = openPage();
    await pay(device, 2);
    device.destroy();
    chain.mine();
    for (const [key, value] of here) storage.set(key, value);
    if (isAlone) second.answer = disconnected;
    const again = openPage();
    await minutes(25);
    expect(failedTransfer(again, from)).toMatchObject({ to, amount: COIN });
    await again.addAccount(from).loadUnspents();
    expect([balance(again), held(to)]).toEqual([held(from), 2 * COIN]);
  });
});

describe("while one of two nodes doesn't respond", () => {
  /** Returns a function that publishes the first payment after all. */
  async function cancelTransfer(
    queue: Actions,
    later: (call: () => unknown) => unknown,
    first: typeof loseAnswer = disconnected,
  ) {
    const kept: (() => unknown)[] = [];
    second.answer = disconnected;
    const answerFirst = (call: () => unknown) => {
      kept.push(call);
      return first(call);
    };
    disturb[SEND] = [answerFirst, ...Array(9).fill(later)];
    void pay(queue, 1);
    await minutes(0.1);
    await queue.cancelAction(from, openTransfer(queue, from)!.id);
    await minutes(0.1);
    return kept[0];
  }

  test("the next payment waits until the refund of the first is mined", async () => {
    fund(5, 4);
    const queue = openPage();
    const arrive = await cancelTransfer(queue, (call) => call());
    await expect(pay(queue, 1)).rejects.toBe("actions_inputs_not_updated");
    chain.mine();
    await minutes(2);
    expect([openTransfer(queue, from), failedTransfer(queue, from)]).toMatchObject([null, { to, amount: COIN }]);
    expect([await pay(queue, 1), payments()]).toEqual([true, 1]);
    expect(arrive).toThrow("missing or spent");
    failedTransfer(queue, from)!.acknowledge();
    chain.mine();
    second.answer = (_method, call) => call();
    await minutes(60);
    expect([failedTransfer(queue, from), balance(queue)]).toEqual([null, held(from)]);
  });

  test("a cancelled payment that the other node has accepted goes on", async () => {
    fund(5, 4);
    const queue = openPage();
    disturb.getrawtransaction = [disconnected];
    await cancelTransfer(queue, (call) => call(), loseAnswer);
    await minutes(2);
    expect([openTransfer(queue, from), unannouncedTransfers(queue, from).length, payments()]).toEqual([null, 1, 1]);
  });

  test("the first payment is mined after all, though the other node lists its refund: the next one is not", async () => {
    fund(5, 4);
    const queue = openPage();
    const kept: (() => unknown)[] = [];
    const { actions } = queue.addAccount(from);
    const keep = withhold(kept, () => actions.value.findLast(({ ttxid }) => ttxid)!.ttxid);
    const arrive = await cancelTransfer(queue, keep);
    const { hex, txid, inputs, outputs } = actions.value[1];
    // the node withholds the refund, but lists its output and returns its transaction
    const made = { ...inputs[0], ...outputs[0], txid, vout: 0 };
    const isOther = ({ amount }: { amount: number }) => amount !== 5;
    fund(9);
    disturb.txunspent = Array(99).fill((call: () => (typeof made)[]) => [...call().filter(isOther), made]);
    disturb.proof = Array(99).fill((call: () => unknown) => {
      try {
        return call();
      } catch {
        return hex;
      }
    });
    await queue.addAccount(from).loadUnspents();
    expect(await pay(queue, 1)).toBe(true);
    arrive();
    expect(kept).toHaveLength(2);
    for (const publish of kept) expect(publish).toThrow("missing or spent");
    for (const method in disturb) disturb[method] = [];
    second.answer = (_method, call) => call();
    chain.mine();
    await minutes(90);
    expect(unannouncedTransfers(queue, from)).toHaveLength(1);
    expect([payments(), failedTransfer(queue, from), balance(queue)]).toMatchObject([1, { to }, held(from)]);
  });
});

test("the receiver is informed by one tab only", async () => {
  fund(5);
  const [queue, other] = [openPage(), openPage()];
  await pay(queue, 1);
  chain.mine();
  await minutes(3);
  other.readOtherTabs();
  unannouncedTransfers(queue, from)[0].acknowledge();
  other.readOtherTabs();
  other.save();
  expect([unannouncedTransfers(other, from), unannouncedTransfers(openPage(), from)]).toEqual([[], []]);
});

test("a payment that a node withholds is sent in the end, though the node reports it as mined", async () => {
  fund(5);
  const queue = openPage();
  second.answer = (method, call) => (method === SEND ? disconnected() : call());
  let kept = "";
  disturb[SEND] = Array(999).fill(() => (kept ||= queue.addAccount(from).actions.value[0].ttxid!));
  disturb.getrawtransaction = Array(999).fill(() => ({ txid: kept, confirmations: 9, vin: [], vout: [] }));
  expect(await pay(queue, 1)).toBe(true);
  await minutes(40);
  expect(payments()).toBe(0);
  second.answer = (_method, call) => call();
  await minutes(2);
  expect(held(to)).toBe(COIN);
});

test.each([0, -20, 20])(
  "a payment that the network has lost is mined in the end, even if the clock is set by %i hours",
  async (hours) => {
    fund(5);
    const queue = openPage();
    await pay(queue, 1);
    chain.drop(unannouncedTransfers(queue, from)[0].txId);
    vi.setSystemTime(Date.now() + hours * 3_600_000);
    disturb.getrawtransaction = Array(10).fill(disconnected);
    await minutes(30);
    expect([held(to), failedTransfer(queue, from)]).toEqual([COIN, null]);
  },
);

test("the balance includes unconfirmed change", async () => {
  fund(5, 3);
  const queue = openPage();
  const costs = [];
  for (const amount of [4, 2]) {
    const { delivered, fee } = await plan(queue, amount);
    costs.push(delivered + fee);
    await pay(queue, amount);
    const left = 8 * COIN - costs.reduce((sum, cost) => sum + cost);
    expect(balance(queue)).toBe(left);
    await queue.addAccount(from).loadUnspents();
    expect(balance(queue)).toBe(left);
  }
  await expect(plan(queue, 0.5)).rejects.toBe("actions_totalAmountSmaller_amount_fee_wait");
  chain.mine();
  await minutes(2);
  expect(balance(queue)).toBe(held(from));
  expect(payments()).toBe(2);
});
