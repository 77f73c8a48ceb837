import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { bitcoin, type TransactionBuilder } from "#entities/platform/chain/index";
import type { UnspentOutput } from "#entities/platform/queue/index";
import { Transaction } from "#entities/platform/records/index";
import { dialog, sitemessage } from "../../../toolkit/index";
import { alice, answerOf, boris, openHost } from "../../testHost";
import type { NodeTransaction } from "./transactions";

vi.mock("../../../toolkit/index", async (original) => ({
  ...(await original<object>()),
  dialog: vi.fn(),
  sitemessage: vi.fn(),
}));

const COIN = 1e8;
const UNKNOWN_ADDRESS = "PR7srzZt4EfcNb3s27grgmiG8aB9vYNV82";
let host: Awaited<ReturnType<typeof openHost>>;
let post: string;
beforeEach(async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  host = await openHost();
  host.controls.autoMine(false);
  host.controls.createAccount({ secret: boris.privateKey, name: "Boris", coins: 1 });
  post = host.controls.publish(boris.address, "share", { c: "Paid", m: "", u: "", t: [], i: [] });
  host.controls.giveCoins(alice.address, 100);
  host.controls.mine();
  host.signIn(alice);
  await host.app.Actions.prepare();
  await host.app.platform.sdk.node.get.timepr();
});
afterEach(async () => {
  await host.end();
  vi.clearAllMocks();
});

const transactions = () => host.app.platform.sdk.node.transactions;
const listed = (address: string) =>
  host.app.api.rpc("txunspent", [[address], 0, 9_999_999]) as Promise<UnspentOutput[]>;
const coinsOf = async (address: string) => (await listed(address)).reduce((sum, { amount }) => sum + amount, 0);
const send = async (builder: TransactionBuilder) =>
  String(await host.app.api.rpc("sendrawtransaction", [builder.build().toHex()]));

async function lockCoins(amount: number) {
  const inputs = await listed(alice.address);
  const [builder, details] = await answerOf((done) =>
    transactions().htls.plcreate(post, amount, inputs, [{ key: "htlc", amount }], done),
  );
  const txid = await send(builder);
  host.controls.mine();
  const [{ vout }] = await answerOf((done) => transactions().get.tx(txid, done));
  return { details, locked: [{ ...vout[0], txid }] };
}

const refused = () => vi.waitFor(() => expect(sitemessage).toHaveBeenCalledOnce());

test("the author needs the secret to spend locked coins, and the payer gets the change", async () => {
  const { details, locked } = await lockCoins(10);
  expect(details).toMatchObject({ address: boris.address, tdif: 200, htlc: { sender: alice.address } });
  expect(locked[0]).toMatchObject({ value: 10, scriptPubKey: { type: "htlc" } });
  const rest = await coinsOf(alice.address);
  expect(rest).toBeGreaterThan(89.99);
  expect(rest).toBeLessThan(90);

  host.signIn(boris);
  const { secret } = details.htlc;
  transactions().htls.withdrawal(locked, boris.address, 0, { ...details.htlc, secret: "another" });
  await refused();
  transactions().htls.withdrawal(locked, boris.address, 0.01, { secret });
  await vi.waitFor(async () => expect(await coinsOf(boris.address)).toBeCloseTo(10.99, 8));
});

test("the payer can take locked coins back only after the lock time, also with a single proxy", async () => {
  await host.controls.stopProxy(1);
  const { details, locked } = await lockCoins(10);
  transactions().htls.withdrawal(locked, UNKNOWN_ADDRESS, 0, details.htlc);
  await refused();
  host.controls.mine(details.tdif - 2);
  transactions().htls.withdrawal(locked, UNKNOWN_ADDRESS);
  await vi.waitFor(() => expect(sitemessage).toHaveBeenCalledTimes(2));
  expect(host.controls.warnings.filter((text) => text.includes("non-final"))).toHaveLength(2);
  expect(await coinsOf(UNKNOWN_ADDRESS)).toBe(0);
  host.controls.mine();
  transactions().htls.withdrawal(locked, UNKNOWN_ADDRESS);
  await vi.waitFor(async () => expect(await coinsOf(UNKNOWN_ADDRESS)).toBeGreaterThan(9.99));
});

test("paid content is rejected without a post, amount or height, or if a pending payment spends the coins", async () => {
  const inputs = await listed(alice.address);
  const outputs = [{ key: "htlc", amount: 1 }];
  const pay = (id = post, from = inputs, to: typeof outputs = outputs) =>
    answerOf((done) => transactions().htls.plcreate(id, 1, from, to, done));
  expect(await pay("f".repeat(64))).toEqual(["item"]);
  expect(await pay(post, inputs, [])).toEqual(["htlcout"]);
  expect(await pay(post, inputs, [{ key: "htlc", amount: 100 }])).toEqual(["actions_totalAmountSmaller_amount_fee"]);
  const { currentBlock } = host.app.platform;
  await expect(transactions().htls.create(inputs, outputs, post, boris.address, 1, currentBlock)).rejects.toBe(
    "htlclock",
  );

  // a proxy that reports a height years ahead, which would delay the payer's refund
  host.app.platform.currentBlock += 1_000_000;
  expect(await pay()).toEqual(["htlclock"]);
  host.app.platform.currentBlock = currentBlock;

  // a proxy that is still synchronizing
  host.controls.answer("getnodeinfo", { lastblock: { height: currentBlock - 300 } });
  expect((await pay())[1]).toMatchObject({ tdif: 200 });

  // a proxy that hides an input's amount
  host.controls.answer("txunspent", [{ ...inputs[0], amount: 2 }]);
  const [builder] = await pay();
  const { outs } = bitcoin.Transaction.fromHex(builder.build().toHex());
  expect(outs.reduce((sum, { value }) => sum + value, 0)).toBeGreaterThan(99.99 * COIN);

  const payment = new Transaction();
  payment.source.set([alice.address]);
  payment.reciever.set([{ address: boris.address, amount: 2 }]);
  const action = host.app.Actions.addAction(alice.address, payment);
  await action.processingWithIteractions(true);
  expect(await pay()).toEqual(["actions_noinputs_wait"]);
  const { getfromtotransactions } = transactions();
  const paid = () => getfromtotransactions(alice.address, boris.address, true);
  const now = expect.closeTo(Date.now() / 1000, -2);
  expect(await paid(), "on its way").toMatchObject([{ amount: 2 * COIN, time: now }]);
  host.controls.mine();
  expect(action.isPending).toBe(true);
  expect(await getfromtotransactions(alice.address, boris.address), "mined").toEqual([{ amount: 2 * COIN, time: now }]);
});

test("payments between two accounts are cached by parameters, and equal requests are combined", async () => {
  const { getfromtotransactions } = transactions();
  const ask = (...options: [boolean?, number?, string?]) =>
    getfromtotransactions(boris.address, alice.address, ...options);
  expect(await ask()).toEqual([]);
  host.signIn(boris);
  const [coin] = await listed(boris.address);
  const builder = new bitcoin.TransactionBuilder();
  builder.addInput(coin.txid, coin.vout);
  builder.addOutput(alice.address, 1e7);
  builder.sign(0, host.app.user.keys!());
  await send(builder);
  const height = host.controls.mine();
  host.signIn(alice);
  const calls = () => host.controls.calls.filter(({ call }) => call === "getfromtotransactions").length;
  const before = calls();
  const [first, second] = await Promise.all([ask(true), ask(true)]);
  expect(first).toMatchObject([{ amount: 1e7, time: expect.closeTo(Date.now() / 1000, -2) }]);
  expect([second, calls() - before]).toEqual([first, 2]); // one request to each proxy
  expect(await ask(false, height + 1)).toEqual([]);
  expect(await ask(false, undefined, "rent")).toEqual([]);
  expect(await ask(false, height)).toEqual(first);
});

const output = (n: number, address: string, hex = "", type = "pubkeyhash") => ({
  n,
  value: n + 1,
  scriptPubKey: { hex, type, addresses: [address] },
});
const made = (vout: NodeTransaction["vout"], more = {}): NodeTransaction => ({ txid: "t", vin: [{}], vout, ...more });

test("rewards, notes, signers and outputs are read from a transaction", async () => {
  const { getCoibaseType, getOpreturn, addressFromScryptSig, toUT, toUTs, get } = transactions();
  const reward = made([output(0, "", "c0c2c3", "nonstandard"), output(1, "A"), output(2, "B"), output(3, "C")]);
  expect(["A", "B", "C", "D", undefined].map((address) => getCoibaseType(reward, address))).toEqual([
    "post",
    "comment",
    "commentref",
    undefined,
    undefined,
  ]);
  expect(getCoibaseType(made([output(0, "A", "c0")]), "A")).toBeUndefined();
  expect(toUT(reward, "B")).toMatchObject({ vout: 2, amount: 3, confirmations: 0, coinbase: true, halvtx: true });

  const data = (text: string) =>
    Buffer.from(bitcoin.payments.embed({ data: [Buffer.from(text)] }).output!).toString("hex");
  const notes = made([output(0, "", data("a < b")), output(1, "A", "4cff"), output(2, "A", data("<img src=x>"))]);
  expect(getOpreturn(notes)).toBe("a < b‹img src=x>");
  expect(getOpreturn(made([output(0, "A", "51")]))).toBe("");
  expect(toUT(notes, "A", 2).vout).toBe(2);
  expect(toUTs(notes, "A").map(({ vout }) => vout)).toEqual([1, 2]);

  const key = Buffer.from(host.app.user.key.value!).toString("hex");
  expect([`30 ${key}`, "30", "30 zz", ""].map(addressFromScryptSig)).toEqual([alice.address, "", "", ""]);

  const [, error] = await answerOf((done) => get.tx("f".repeat(64), done));
  expect(error).toMatchObject({ code: -5 });
  const { currentBlock } = host.app.platform;
  host.controls.answer("getrawtransaction", { txid: "old", height: currentBlock, confirmations: 1 });
  const [old] = await answerOf((done) => get.tx("old", done));
  expect(old.confirmations).toBe(1);
  host.app.platform.currentBlock += 15;
  expect((await answerOf((done) => get.tx("old", done)))[0].confirmations).toBe(16);
  host.app.platform.currentBlock = currentBlock;
  host.controls.answer("getrawtransaction", { txid: "t", height: currentBlock - 5 });
  host.controls.fail("getrawtransaction", { error: -5 });
  const answers = Object.values(await get.txwide("t"));
  expect(answers).toContainEqual({ data: { txid: "t", height: currentBlock - 5, confirmations: 5 } });
  expect(answers).toContainEqual({ error: expect.objectContaining({ code: -5 }) });
});

test("the user is told why a payment isn't possible", async () => {
  const { errorHandler } = host.app.platform;
  const expectExplanation = async (show: (...values: any[]) => unknown, text: string) => {
    errorHandler("money", true);
    await vi.waitFor(() => expect(show).toHaveBeenCalledOnce());
    expect(JSON.stringify(vi.mocked(show).mock.calls)).toContain(text);
    vi.clearAllMocks();
  };
  await expectExplanation(sitemessage, "e13230");
  const payment = new Transaction();
  payment.reciever.set([{ address: boris.address, amount: 2 }]);
  await host.app.Actions.addAction(alice.address, payment).processingWithIteractions(true);
  await expectExplanation(dialog, "canSpendError");
  host.signIn({ ...alice, address: UNKNOWN_ADDRESS });
  await expectExplanation(sitemessage, "e13230"); // no node knows the account
  host.controls.answer("getuserstate", [{ address: UNKNOWN_ADDRESS }]);
  host.controls.answer("getaddressregistration", [{ address: UNKNOWN_ADDRESS, date: 1 }]);
  await expectExplanation(dialog, "noMoneyError");
  expect(errorHandler("2")).toBe("postLimitLight");
});
