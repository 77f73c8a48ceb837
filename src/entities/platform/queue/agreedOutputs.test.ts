/** The balance with two nodes, one of which lies, is offline or lags. */
import { randomBytes } from "node:crypto";
import { beforeEach, expect, test, vi } from "vitest";
import { Chain } from "../../../../devnet/platform/chain";
import { callNode } from "../../../../devnet/platform/nodeMethods";
import { Comment, Transaction, UserInfo } from "#entities/platform/records/index";
import {
  address,
  calls,
  chain,
  disconnected,
  disturb,
  fund,
  minutes,
  openPage,
  rejectWith,
  second,
  storage,
} from "./testPages";
import type { FullTransaction } from "./lookup";
import type { Actions } from "./queue";
import type { UnspentOutput } from "./unspents";

type List = UnspentOutput[];

const honest = (_method: string, call: () => unknown) => call();
const profile = new UserInfo();
profile.name.set("Alice");
profile.keys.set(Array(12).fill("key"));

beforeEach(() => {
  chain.publish(address, { kind: "userInfo", data: profile.export() });
  fund(2, 3);
  second.answer = honest;
});

async function balance(page = openPage()): Promise<number> {
  const account = page.addAccount(address);
  await account.loadUnspents();
  return account.shownBalance().total;
}

/** Publishes a comment, which costs a fee, and waits until its change can be spent. */
async function write(page: Actions, text: string): Promise<void> {
  const comment = new Comment("a".repeat(64));
  comment.message.set(text);
  await page.addActionAndSendIfCan(comment, null, address);
  await minutes(60);
  for (let i = 0; i < 11; i++) chain.mine();
}

/** Pays somebody else, the fee included. */
async function send(page: Actions, amount: number): Promise<void> {
  const payment = new Transaction();
  payment.source.set([address]);
  payment.reciever.set([{ address: "PR7srzZt4EfcNb3s27grgmiG8aB9vYNV82", amount }]);
  payment.feemode.set("include");
  await page.addActionAndSendIfCan(payment, null, address);
  await minutes(5);
}
async function pay(page: Actions, amount: number): Promise<void> {
  await send(page, amount);
  for (let i = 0; i < 11; i++) chain.mine();
}

test.each<[string, (listed: List) => List]>([
  [
    "coins that nobody has",
    (listed) => [...listed, { ...listed[0], txid: "f".repeat(64), amount: 1000, witness: "found" }],
  ],
  ["too large amounts", (listed) => listed.map((output) => ({ ...output, amount: 1000 }))],
])("a node that lists %s does not change the balance", async (_what, lie) => {
  disturb.txunspent = Array(9).fill((call: () => unknown) => lie(call() as List));
  const page = openPage();
  expect([await balance(page), await balance(page)]).toEqual([5, 5]);
});

test.each([0, 1])(
  "a node that hides outputs changes neither the balance nor what can be spent (asked first: %i)",
  async (isFirst) => {
    for (const text of ["one", "two"]) await write(openPage(), text);
    if (isFirst) disturb.txunspent = Array(99).fill(() => []);
    else second.answer = (method, call) => (method === "txunspent" ? [] : call());
    const fresh = openPage();
    expect(await balance(fresh)).toBeCloseTo(5, 6);
    await write(fresh, "three");
    expect(await balance(openPage())).toBeCloseTo(5, 6);
  },
);

test("a node that leaves out many known outputs does not change the balance", async () => {
  fund(...Array(60).fill(1));
  const page = openPage();
  expect(await balance(page)).toBe(65);
  disturb.txunspent = Array(9).fill(() => []);
  expect(await balance(page)).toBe(65);
});

test("a node that misreports the account's own transaction does not change the balance", async () => {
  disturb.getrawtransaction = Array(99).fill((call: () => unknown) => {
    const answer = call() as FullTransaction;
    return {
      ...answer,
      vin: chain.unspent([address]),
      vout: answer.vout.map((output) => ({ ...output, value: 1000 })),
    };
  });
  const page = openPage();
  await balance(page);
  await write(page, "one");
  chain.mine();
  await minutes(5);
  expect(page.addAccount(address).shownBalance().total).toBeCloseTo(5, 7);
});

test("outputs can be spent though a node lists them with a wrong script", async () => {
  const lie = (call: () => unknown) => (call() as List).map((output) => ({ ...output, scriptPubKey: "00" }));
  disturb.txunspent = Array(99).fill(lie);
  const page = openPage();
  await balance(page);
  await write(page, "one");
  expect(chain.unspent([address]).reduce((sum, { value }) => sum + value, 0)).toBe(5e8 - 1);
});

test("received payments count while one node lags by hours", async () => {
  const before = chain.time;
  const old = new Set(chain.transactions.keys());
  await minutes(200);
  fund(7);
  second.answer = (method, call, [txid]) => {
    if (method === "getmissedinfo") return [{ time: before }];
    if (method === "getrawtransaction" && !old.has(String(txid))) return Promise.reject({ code: -5 });
    return method === "txunspent" ? (call() as List).filter((output) => old.has(output.txid)) : call();
  };
  expect(await balance()).toBe(12);
});

test("spent outputs don't count though a node lists them, whichever device has spent them", async () => {
  const page = openPage();
  expect(await balance(page)).toBe(5);
  const before = structuredClone(page.addAccount(address).unspents.value);
  const stored = [...storage];
  await minutes(60);
  await pay(openPage(), 1);
  storage.clear();
  for (const [key, value] of stored) storage.set(key, value); // the first device has no record of it
  disturb.txunspent = Array(99).fill(() => structuredClone(before));
  const known = openPage();
  await balance(known); // the stored outputs count until the other node has responded
  await vi.advanceTimersByTimeAsync(1);
  expect(known.addAccount(address).shownBalance().total).toBeCloseTo(4, 1);

  disturb.txunspent = [];
  const here = openPage();
  const rest = await balance(here);
  await pay(here, rest);
  fund(1);
  second.answer = (method, call) => (method === "txunspent" ? [...before, ...(call() as List)] : call());
  expect(await balance(here)).toBe(1);
});

test("a payment from another device lowers the balance by its amount, even before it is mined", async () => {
  const before = callNode("txunspent", { chain, parameters: [[address]], node: "" });
  await send(openPage(), 1);
  storage.clear();
  const page = openPage();
  const shown = async () => {
    await balance(page);
    await vi.advanceTimersByTimeAsync(1);
    return page.addAccount(address).shownBalance().total;
  };
  const late = [() => before];
  disturb.txunspent = [...late];
  second.answer = (method, call) => (method === "txunspent" && late.pop()?.()) || call();
  expect(await shown()).toBe(5); // the nodes have listed the coins just before the payment
  expect(await shown()).toBe(4);
  chain.mine();
  expect(await shown()).toBe(4);
});

test("the balance includes the change of another device before it is mined", async () => {
  const here = openPage();
  expect(await balance(here)).toBe(5);
  const stored = [...storage];
  storage.clear();
  fund(10);
  await send(openPage(), 1);
  for (const [key, value] of stored) storage.set(key, value); // the first device has no record of it
  await balance(here);
  await vi.advanceTimersByTimeAsync(1);
  expect(here.addAccount(address).shownBalance().total).toBe(14);
});

test.each([
  ["with one node", undefined],
  ["on another device", honest],
])("nothing is left after paying all coins %s", async (_where, answer) => {
  second.answer = answer;
  fund(1);
  const here = openPage();
  expect(await balance(here)).toBe(6);
  const stored = [...storage];
  if (answer) storage.clear();
  await pay(answer ? openPage() : here, 6);
  await minutes(5);
  if (answer) for (const [key, value] of stored) storage.set(key, value); // the first device has no record of it
  expect(await balance(here)).toBe(0);
});

test("the balance stays when one node is offline and the other lists nothing for a while", async () => {
  second.answer = disconnected;
  fund(1);
  const page = openPage();
  expect(await balance(page)).toBe(6);
  disturb.txunspent = [() => [], () => []];
  expect(await balance(page)).toBe(6);
});

test("a node can't keep the page busy with a long list of fake outputs", async () => {
  second.answer = disconnected;
  const [coin] = chain.unspent([address]);
  const madeUp = Array.from({ length: 999 }, (_, i) => ({ ...coin, txid: `${i}`.padStart(64, "f") }));
  disturb.txunspent = [(call) => call(), () => madeUp];
  await balance();
  await minutes(1);
  expect(calls.length).toBeLessThan(200);
});

test("spent change of another device doesn't count in addition to the change that follows", async () => {
  const here = openPage();
  const soon = () => vi.advanceTimersByTimeAsync(100);
  void send(here, 4.5);
  await soon();
  chain.mine();
  const stored = [...storage];
  storage.clear();
  void send(openPage(), 0.2);
  await soon();
  storage.clear();
  for (const [key, value] of stored) storage.set(key, value); // the first device has no record of it
  await balance(here);
  await soon();
  expect(here.addAccount(address).shownBalance().total).toBeCloseTo(0.3, 6);
});

test("spent outputs don't count, however many fake ones a node lists too", async () => {
  const page = openPage();
  await write(page, "one");
  const before = (await page.api.rpc("txunspent", [[address]])) as List;
  for (const text of ["two", "three"]) await write(page, text);
  const madeUp = Array.from({ length: 150 }, (_, i) => ({
    ...before[0],
    txid: `${i}`.padStart(64, "f"),
    confirmations: 0,
  }));
  second.answer = (method, call) => (method === "txunspent" ? [...madeUp, ...before, ...(call() as List)] : call());
  expect(await balance()).toBeCloseTo(5, 6);
});

test("loads the balance at once while one node is offline, and soon while it hangs", async () => {
  second.answer = disconnected;
  expect(await balance()).toBe(5);
  second.answer = () => new Promise(() => {});
  const asked = balance();
  await vi.advanceTimersByTimeAsync(3000);
  expect(await asked).toBe(5);
});

test("change counts while one node lags, but not once it is spent", async () => {
  const page = openPage();
  const before = chain.unspent([address]);
  await write(page, "one");
  const after = (await page.api.rpc("txunspent", [[address]])) as List;
  second.answer = (method, call) => {
    if (method !== "txunspent") return Promise.reject({ code: -5 });
    return (call() as List).filter(({ txid }) => before.some((output) => output.txid === txid));
  };
  expect(await balance()).toBeCloseTo(5, 7);
  await write(page, "two");
  second.answer = honest;
  disturb.txunspent = Array(9).fill(() => after);
  expect(await balance()).toBeLessThan(5 - 1e-8);
});

test("a registered account can comment though the first node doesn't know it yet", async () => {
  disturb.getuserstate = Array(99).fill(() => []);
  const page = openPage();
  await balance(page);
  await write(page, "one");
  expect([...chain.transactions.values()].filter(({ record }) => record?.kind === "comment")).toHaveLength(1);
});

test.each<[string, string, (call: () => unknown) => unknown]>([
  ["refuses it", "sendrawtransaction", rejectWith(-26)],
  ["never answers", "sendrawtransaction", () => new Promise(() => {})],
  [
    "calls the coins too new",
    "txunspent",
    (call) => (call() as List).map((output) => ({ ...output, confirmations: 0 })),
  ],
  ["hides the coins", "txunspent", () => []],
  ["lists none", "txunspent", rejectWith(-32)],
  [
    "makes up others each time",
    "txunspent",
    (call) => [...(call() as List), { ...(call() as List)[0], amount: 9, txid: randomBytes(32).toString("hex") }],
  ],
])("a payment is mined though the first node %s and the other one is slow", async (_what, method, lie) => {
  disturb[method] = Array(99).fill(lie);
  second.answer = async (_method, call) => {
    await new Promise((resolve) => setTimeout(resolve, 2000));
    return call();
  };
  void pay(openPage(), 1);
  await minutes(10);
  expect(chain.unspent([address]).reduce((sum, { value }) => sum + value, 0)).toBe(4e8);
});

test("a fake payment from one node does not change the balance", async () => {
  const page = openPage();
  expect(await balance(page)).toBe(5);
  const [{ scriptPubKey }] = page.addAccount(address).unspents.value;
  const vout = [{ n: 0, value: 1000, scriptPubKey: { addresses: [address], hex: scriptPubKey } }];
  disturb.getrawtransaction = Array(9).fill(() => ({
    txid: "f".repeat(64),
    height: 9e9,
    confirmations: 1,
    vin: [],
    vout,
  }));
  void page.ws.transaction({ txid: "f".repeat(64), height: 9e9 });
  await minutes(1);
  expect(page.addAccount(address).shownBalance().total).toBe(5);
});

test("payments succeed though a node lists outputs that another device has spent", async () => {
  const page = openPage();
  await balance(page);
  const before = structuredClone(page.addAccount(address).unspents.value);
  const stored = [...storage];
  await minutes(60);
  await pay(openPage(), 1);
  storage.clear();
  for (const [key, value] of stored) storage.set(key, value);
  disturb.txunspent = Array(99).fill(() => structuredClone(before));
  await pay(openPage(), 2);
  expect(chain.unspent([address]).reduce((sum, { value }) => sum + value, 0)).toBe(2e8);
});

test("after a failed attempt with fake outputs, real ones are spent", async () => {
  const page = openPage();
  await balance(page);
  const before = structuredClone(page.addAccount(address).unspents.value);
  await pay(page, 5);
  storage.clear();
  second.answer = (method, call) => (method === "txunspent" ? [...before, ...(call() as List)] : call());
  const fresh = openPage();
  await pay(fresh, 1);
  fund(4);
  await minutes(1); // until then the first transaction could still be mined
  await pay(fresh, 1);
  expect(chain.unspent([address]).reduce((sum, { value }) => sum + value, 0)).toBeLessThanOrEqual(3e8);
});

test("outputs that both nodes have listed are spent first, even after a reload", async () => {
  const page = openPage();
  await balance(page);
  const known = page.addAccount(address).unspents.value.map(({ txid }) => txid);
  page.destroy();
  const made = new Chain();
  made.pay(address, [9e8]);
  made.mine();
  const ask = (method: string, parameters: unknown[]) => callNode(method, { chain: made, parameters, node: "liar" });
  for (const method of ["txunspent", "getrawtransaction", "proof"]) disturb[method] = Array(99).fill(disconnected);
  second.answer = (method, call, parameters) => {
    if (method === "txunspent") return ask(method, parameters);
    try {
      return call();
    } catch {
      return ask(method, parameters);
    }
  };
  const next = openPage();
  expect(await balance(next)).toBe(14);
  const comment = new Comment("a".repeat(64));
  comment.message.set("hello");
  const { inputs } = await next.addActionAndSendIfCan(comment, null, address);
  expect(known).toContain(inputs[0].txid);
});
