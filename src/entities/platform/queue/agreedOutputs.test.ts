/** The balance with two nodes, one of which lies, is offline or lags. */
import { randomBytes } from "node:crypto";
import { beforeEach, expect, test, vi } from "vitest";
import { Chain } from "../../../../devnet/platform/chain";
import { callNode } from "../../../../devnet/platform/nodeMethods";
import { Transaction } from "#entities/platform/records/index";
import {
  address,
  balanceOnChain,
  calls,
  chain,
  comment,
  disconnected,
  fund,
  hang,
  honest,
  minutes,
  nextReplies,
  openPage,
  registerAccount,
  rejectWith,
  secondNode,
  switchDevice,
} from "./testPages";
import type { FullTransaction } from "./lookup";
import type { Actions } from "./queue";
import type { UnspentOutput } from "./unspents";

type List = UnspentOutput[];

/** The account has 5 coins at the start of each test. */
beforeEach(() => {
  registerAccount();
  fund(2, 3);
  secondNode.reply = honest;
});

const displayedBalance = (page: Actions) => page.addAccount(address).shownBalance().total;

async function loadBalance(page = openPage()): Promise<number> {
  await page.addAccount(address).loadUnspents();
  return displayedBalance(page);
}
/** Also waits for the node that responds later. Until then, the stored outputs count. */
async function loadBalanceFromBoth(page: Actions): Promise<number> {
  await loadBalance(page);
  await vi.advanceTimersByTimeAsync(1);
  return displayedBalance(page);
}

/** So many blocks that the change of a transaction can be spent. */
function mineUntilSpendable(): void {
  for (let i = 0; i < 11; i++) chain.mine();
}

/** Publishes a comment, which costs a fee of one unit, and waits until its change can be spent. */
async function write(page: Actions, text: string): Promise<void> {
  await page.addActionAndSendIfCan(comment(text), null, address);
  await minutes(60);
  mineUntilSpendable();
}

/** Pays somebody else this amount, the fee included, but mines no block. */
async function broadcastPayment(page: Actions, amount: number): Promise<void> {
  const payment = new Transaction();
  payment.source.set([address]);
  payment.reciever.set([{ address: "PR7srzZt4EfcNb3s27grgmiG8aB9vYNV82", amount }]);
  payment.feemode.set("include");
  await page.addActionAndSendIfCan(payment, null, address);
  await minutes(5);
}
async function pay(page: Actions, amount: number): Promise<void> {
  await broadcastPayment(page, amount);
  mineUntilSpendable();
}

test.each<[string, (listed: List) => List]>([
  [
    "coins that nobody has",
    (listed) => [...listed, { ...listed[0], txid: "f".repeat(64), amount: 1000, witness: "found" }],
  ],
  ["too large amounts", (listed) => listed.map((output) => ({ ...output, amount: 1000 }))],
])("a node that lists %s does not change the balance", async (_what, lie) => {
  nextReplies.txunspent = Array(9).fill((call: () => unknown) => lie(call() as List));
  const page = openPage();
  expect(await loadBalance(page)).toBe(5);
  expect(await loadBalance(page)).toBe(5);
});

test.each(["first", "second"])(
  "if the %s node hides all outputs, neither the balance changes nor what can be spent",
  async (which) => {
    for (const text of ["one", "two"]) await write(openPage(), text);
    if (which === "first") nextReplies.txunspent = Array(99).fill(() => []);
    else secondNode.reply = (method, call) => (method === "txunspent" ? [] : call());
    const page = openPage();
    expect(await loadBalance(page)).toBeCloseTo(5, 6);
    await write(page, "three");
    expect(await loadBalance(openPage())).toBeCloseTo(5, 6);
  },
);

test("a node that leaves out many known outputs does not change the balance", async () => {
  fund(...Array(60).fill(1));
  const page = openPage();
  expect(await loadBalance(page)).toBe(65);
  nextReplies.txunspent = Array(9).fill(() => []);
  expect(await loadBalance(page)).toBe(65);
});

test("a node that misreports the account's own transaction does not change the balance", async () => {
  nextReplies.getrawtransaction = Array(99).fill((call: () => unknown) => {
    const answer = call() as FullTransaction;
    return {
      ...answer,
      vin: chain.unspent([address]),
      vout: answer.vout.map((output) => ({ ...output, value: 1000 })),
    };
  });
  const page = openPage();
  await loadBalance(page);
  await write(page, "one");
  chain.mine();
  await minutes(5);
  expect(displayedBalance(page)).toBeCloseTo(5, 7);
});

test("outputs can be spent though a node lists them with a wrong script", async () => {
  const lie = (call: () => unknown) => (call() as List).map((output) => ({ ...output, scriptPubKey: "00" }));
  nextReplies.txunspent = Array(99).fill(lie);
  const page = openPage();
  await loadBalance(page);
  await write(page, "one");
  expect(balanceOnChain()).toBe(5e8 - 1);
});

test("received payments count while one node lags by hours", async () => {
  const timeBefore = chain.time;
  const idsBefore = new Set(chain.transactions.keys());
  await minutes(200);
  fund(7);
  secondNode.reply = (method, call, [txid]) => {
    if (method === "getmissedinfo") return [{ time: timeBefore }];
    if (method === "getrawtransaction" && !idsBefore.has(String(txid))) return Promise.reject({ code: -5 });
    return method === "txunspent" ? (call() as List).filter((output) => idsBefore.has(output.txid)) : call();
  };
  expect(await loadBalance()).toBe(5 + 7);
});

test("spent outputs don't count though a node lists them, whichever device has spent them", async () => {
  const page = openPage();
  expect(await loadBalance(page)).toBe(5);
  const outputsBefore = structuredClone(page.addAccount(address).unspents.value);
  await minutes(60);

  const returnToDevice = switchDevice();
  await pay(openPage(), 1);
  returnToDevice();
  nextReplies.txunspent = Array(99).fill(() => structuredClone(outputsBefore));
  expect(await loadBalanceFromBoth(openPage())).toBeCloseTo(4, 1);

  nextReplies.txunspent = [];
  const nextPage = openPage();
  await pay(nextPage, await loadBalance(nextPage));
  fund(1);
  secondNode.reply = (method, call) => (method === "txunspent" ? [...outputsBefore, ...(call() as List)] : call());
  expect(await loadBalance(nextPage)).toBe(1);
});

test("a payment from another device lowers the balance by its amount, even before it is mined", async () => {
  const outputsBefore = callNode("txunspent", { chain, parameters: [[address]], node: "" });
  await broadcastPayment(openPage(), 1);
  switchDevice();
  const page = openPage();
  // the nodes list the coins just before the payment, and then its change in the mempool
  const late = [outputsBefore];
  nextReplies.txunspent = [() => outputsBefore];
  secondNode.reply = (method, call) => (method === "txunspent" && late.pop()) || call();
  expect(await loadBalanceFromBoth(page)).toBe(5);
  expect(await loadBalanceFromBoth(page)).toBe(4);
  chain.mine();
  expect(await loadBalanceFromBoth(page)).toBe(4);
});

test("the balance includes the change of another device before it is mined", async () => {
  const page = openPage();
  expect(await loadBalance(page)).toBe(5);
  const returnToDevice = switchDevice();
  fund(10);
  await broadcastPayment(openPage(), 1);
  returnToDevice();
  expect(await loadBalanceFromBoth(page)).toBe(5 + 10 - 1);
});

test("nothing is left after paying all coins with one node", async () => {
  delete secondNode.reply;
  fund(1);
  const page = openPage();
  expect(await loadBalance(page)).toBe(6);
  await pay(page, 6);
  await minutes(5);
  expect(await loadBalance(page)).toBe(0);
});

test("nothing is left after paying all coins on another device", async () => {
  fund(1);
  const page = openPage();
  expect(await loadBalance(page)).toBe(6);
  const returnToDevice = switchDevice();
  await pay(openPage(), 6);
  await minutes(5);
  returnToDevice();
  expect(await loadBalance(page)).toBe(0);
});

test("the balance stays when one node is offline and the other lists nothing for a while", async () => {
  secondNode.reply = disconnected;
  fund(1);
  const page = openPage();
  expect(await loadBalance(page)).toBe(6);
  nextReplies.txunspent = [() => [], () => []];
  expect(await loadBalance(page)).toBe(6);
});

test("a node can't keep the page busy with a long list of fake outputs", async () => {
  secondNode.reply = disconnected;
  const [coin] = chain.unspent([address]);
  const madeUp = Array.from({ length: 999 }, (_, i) => ({ ...coin, txid: `${i}`.padStart(64, "f") }));
  nextReplies.txunspent = [(call) => call(), () => madeUp];
  await loadBalance();
  await minutes(1);
  expect(calls.length).toBeLessThan(200);
});

test("spent change of another device doesn't count in addition to the change that follows", async () => {
  const page = openPage();
  const waitBriefly = () => vi.advanceTimersByTimeAsync(100);
  void broadcastPayment(page, 4.5);
  await waitBriefly();
  chain.mine();
  const returnToDevice = switchDevice();
  void broadcastPayment(openPage(), 0.2);
  await waitBriefly();
  returnToDevice();
  await loadBalance(page);
  await waitBriefly();
  expect(displayedBalance(page)).toBeCloseTo(5 - 4.5 - 0.2, 6);
});

test("spent outputs don't count, however many fake ones a node lists too", async () => {
  const page = openPage();
  await write(page, "one");
  const spent = (await page.api.rpc("txunspent", [[address]])) as List;
  for (const text of ["two", "three"]) await write(page, text);
  const madeUp = Array.from({ length: 150 }, (_, i) => ({
    ...spent[0],
    txid: `${i}`.padStart(64, "f"),
    confirmations: 0,
  }));
  secondNode.reply = (method, call) => (method === "txunspent" ? [...madeUp, ...spent, ...(call() as List)] : call());
  expect(await loadBalance()).toBeCloseTo(5, 6);
});

test("loads the balance at once while one node is offline, and within seconds while it hangs", async () => {
  secondNode.reply = disconnected;
  expect(await loadBalance()).toBe(5);
  secondNode.reply = hang;
  const loading = loadBalance();
  await vi.advanceTimersByTimeAsync(3000);
  expect(await loading).toBe(5);
});

test("change counts while one node lags, but not once it is spent", async () => {
  const page = openPage();
  const outputsBefore = chain.unspent([address]);
  await write(page, "one");
  const outputsWithChange = (await page.api.rpc("txunspent", [[address]])) as List;
  secondNode.reply = (method, call) => {
    if (method !== "txunspent") return Promise.reject({ code: -5 });
    return (call() as List).filter(({ txid }) => outputsBefore.some((output) => output.txid === txid));
  };
  expect(await loadBalance()).toBeCloseTo(5, 7);
  await write(page, "two");
  secondNode.reply = honest;
  nextReplies.txunspent = Array(9).fill(() => outputsWithChange);
  expect(await loadBalance()).toBeLessThan(5 - 1e-8); // both comments have cost a fee
});

test("a registered account can comment though the first node doesn't know it yet", async () => {
  nextReplies.getuserstate = Array(99).fill(() => []);
  const page = openPage();
  await loadBalance(page);
  await write(page, "one");
  expect([...chain.transactions.values()].filter(({ record }) => record?.kind === "comment")).toHaveLength(1);
});

test.each<[string, string, (call: () => unknown) => unknown]>([
  ["refuses it", "sendrawtransaction", rejectWith(-26)],
  ["never responds", "sendrawtransaction", hang],
  [
    "calls the coins too new",
    "txunspent",
    (call) => (call() as List).map((output) => ({ ...output, confirmations: 0 })),
  ],
  ["hides the coins", "txunspent", () => []],
  ["refuses to list them", "txunspent", rejectWith(-32)],
  [
    "makes up others each time",
    "txunspent",
    (call) => [...(call() as List), { ...(call() as List)[0], amount: 9, txid: randomBytes(32).toString("hex") }],
  ],
])("a payment is mined though the first node %s and the other one is slow", async (_what, method, lie) => {
  nextReplies[method] = Array(99).fill(lie);
  secondNode.reply = async (_method, call) => {
    await new Promise((resolve) => setTimeout(resolve, 2000));
    return call();
  };
  void pay(openPage(), 1);
  await minutes(10);
  expect(balanceOnChain()).toBe(4e8);
});

test("a fake payment from one node does not change the balance", async () => {
  const page = openPage();
  expect(await loadBalance(page)).toBe(5);
  const [{ scriptPubKey }] = page.addAccount(address).unspents.value;
  const vout = [{ n: 0, value: 1000, scriptPubKey: { addresses: [address], hex: scriptPubKey } }];
  nextReplies.getrawtransaction = Array(9).fill(() => ({
    txid: "f".repeat(64),
    height: 9e9,
    confirmations: 1,
    vin: [],
    vout,
  }));
  void page.ws.transaction({ txid: "f".repeat(64), height: 9e9 });
  await minutes(1);
  expect(displayedBalance(page)).toBe(5);
});

test("payments succeed though a node lists outputs that another device has spent", async () => {
  const page = openPage();
  await loadBalance(page);
  const outputsBefore = structuredClone(page.addAccount(address).unspents.value);
  await minutes(60);
  const returnToDevice = switchDevice();
  await pay(openPage(), 1);
  returnToDevice();
  nextReplies.txunspent = Array(99).fill(() => structuredClone(outputsBefore));
  await pay(openPage(), 2);
  expect(balanceOnChain()).toBe(5e8 - 1e8 - 2e8);
});

test("after a failed attempt with spent outputs that a node lists, real ones are spent", async () => {
  const page = openPage();
  await loadBalance(page);
  const spent = structuredClone(page.addAccount(address).unspents.value);
  await pay(page, 5);
  switchDevice();
  secondNode.reply = (method, call) => (method === "txunspent" ? [...spent, ...(call() as List)] : call());
  const otherDevice = openPage();
  await pay(otherDevice, 1);
  fund(4);
  await minutes(1); // until then the first transaction could still be mined
  await pay(otherDevice, 1);
  expect(balanceOnChain()).toBeLessThanOrEqual(3e8);
});

test("outputs that both nodes have listed are spent first, even after a reload", async () => {
  const closedPage = openPage();
  await loadBalance(closedPage);
  const agreedIds = closedPage.addAccount(address).unspents.value.map(({ txid }) => txid);
  closedPage.destroy();

  // from now on, only the second node responds, and it lists an output of another chain
  for (const method of ["txunspent", "getrawtransaction", "proof"]) nextReplies[method] = Array(99).fill(disconnected);
  const fakeChain = new Chain();
  fakeChain.pay(address, [9e8]);
  fakeChain.mine();
  secondNode.reply = (method, call, parameters) => {
    const lie = () => callNode(method, { chain: fakeChain, parameters, node: "liar" });
    if (method === "txunspent") return lie();
    try {
      return call();
    } catch {
      return lie();
    }
  };
  const page = openPage();
  expect(await loadBalance(page)).toBe(5 + 9);
  const { inputs } = await page.addActionAndSendIfCan(comment("hello"), null, address);
  expect(agreedIds).toContain(inputs[0].txid);
});
