import { beforeEach, expect, test, vi } from "vitest";
import { bitcoin } from "#entities/platform/chain/index";
import { Comment, ContentBoost, Transaction, UserInfo, type ChainRecord } from "#entities/platform/records/index";
import { getBestInputs } from "./candidates";
import type { NodeClient, QueueApp } from "./page";
import { Actions } from "./queue";

beforeEach(() => void vi.spyOn(console, "warn").mockImplementation(() => {}));

const keyPair = bitcoin.ECPair.fromPrivateKey(new Uint8Array(32).fill(7));
const payment = bitcoin.payments.p2pkh({ pubkey: keyPair.publicKey });
const address = payment.address!;
const scriptPubKey = Buffer.from(payment.output!).toString("hex");
const others = [1, 2, 3].map((seed) => {
  const { publicKey } = bitcoin.ECPair.fromPrivateKey(new Uint8Array(32).fill(seed));
  return bitcoin.payments.p2pkh({ pubkey: publicKey }).address!;
});

const output = (amount: number, index = 0) => {
  return { txid: String(index + 1).padStart(64, "0"), vout: 0, address, amount, confirmations: 200, scriptPubKey };
};

/** All outputs come from one transaction. */
function fund(coins: number[]) {
  const transaction = new bitcoin.Transaction();
  transaction.addInput(new Uint8Array(32), 0);
  for (const amount of coins) transaction.addOutput(payment.output!, Math.round(amount * 1e8));
  const txid = transaction.getId();
  return { hex: transaction.toHex(), outputs: coins.map((amount, vout) => ({ ...output(amount), txid, vout })) };
}

/** Units paid to each address, in order; "change" stands for the account's own. */
async function assemble(record: ChainRecord, coins: number[], { fee = 0, priorSplit = true, timeDifference = 0 } = {}) {
  const platform = { timeDifference, sdk: { syncStorage: { on() {} }, addresses: { storage: { addresses: [] } } } };
  const app = { user: { address: { value: address }, keys: () => keyPair }, platform } as unknown as QueueApp;
  const { hex, outputs: unspent } = fund(coins);
  const answers: Record<string, unknown> = { txunspent: unspent, getrawtransaction: hex };
  const rpc = async (method: string) => answers[method] ?? { feerate: 0.00001 };
  const api = { rpc, get: { proxies: () => [] } } as unknown as NodeClient;
  const queue = new Actions(app, api, { getItem: () => null, setItem() {} });
  const account = queue.addAccount(address);
  account.unspents.value = unspent;
  account.unspents.updated = new Date();
  account.wasdvii = priorSplit;
  const { tx, outputs, calculatedFee } = await account.prepareAction(record).prepareTransaction(fee);
  const paid = outputs.map((one) => [one.address === address ? "change" : one.address, Math.round(one.amount * 1e8)]);
  return { tx, paid, calculatedFee };
}

function comment(...donations: [string, number][]): Comment {
  const record = new Comment("post");
  record.message.set("hello");
  record.donate.set(donations.map(([to, amount]) => ({ address: to, amount })));
  return record;
}

function boost(coins: number): ContentBoost {
  const record = new ContentBoost("post");
  record.amount.set(coins);
  return record;
}

test.each<[string, ChainRecord, number[], [string, number][]]>([
  ["a comment's change stays whole", comment(), [0.5], [["change", 49999999]]],
  ["other change is split", new UserInfo(), [0.20000001], Array(2).fill(["change", 10000000])],
  ["but not a small one", new UserInfo(), [0.0009], [["change", 89999]]],
  ["a boost burns its amount", boost(1), [1.5], [["change", 49999999]]],
])("%s", async (_name, record, coins, expected) => {
  const { paid, tx } = await assemble(record, coins);
  expect(paid).toEqual(expected);
  expect(tx.outs[0].value).toBe(0); // the payload
});

test("the first large change is split into ten outputs", async () => {
  const { paid } = await assemble(new UserInfo(), [0.60000001], { priorSplit: false });
  expect(paid).toEqual(Array(10).fill(["change", 6000000]));
});

test("a transfer pays its fee out of the amounts when it says so", async () => {
  const record = new Transaction();
  record.source.set([address]);
  record.reciever.set(others.map((to) => ({ address: to, amount: 0.1 })));
  record.feemode.set("include");
  const { paid } = await assemble(record, [0.5], { fee: 0.00000226 });
  expect(paid).toEqual([...others.map((to) => [to, 10000000 - 75]), ["change", 20000000 - 1]]);
});

test("the fee of a donation follows from its size", async () => {
  const { tx, paid, calculatedFee } = await assemble(comment([others[0], 0.29]), [1]);
  expect(paid[0]).toEqual([others[0], 29000000]);
  expect(Math.abs(calculatedFee * 1e8 - tx.virtualSize() * 1000)).toBeLessThan(6000); // room for longer signatures
});

test("a scheduled post locks the transaction until its time", async () => {
  const time = Math.floor(Date.now() / 1000) + 3600;
  const post = { type: "share", settings: { t: time }, serialize: () => "post", export: () => ({}) };
  const { tx } = await assemble(post as unknown as ChainRecord, [0.2], { timeDifference: 5 });
  expect(tx).toMatchObject({ locktime: time + 5, nTime: time + 5, ins: [{ sequence: 0xfffffffe }] });
});

test.each([
  ["more than the account has", 2, [1], "actions_totalAmountSmaller_amount"],
  ["nothing to spend", 2, [], "actions_noinputs"],
])("%s", async (_name, amount, coins, code) => {
  await expect(assemble(boost(amount), coins)).rejects.toContain(code);
});

test("chooses inputs near the amount, and combines some when there are very many", () => {
  const many = Array.from({ length: 301 }, (_, i) => output(0.01, i));
  expect(getBestInputs(many, 0.00000001)).toHaveLength(5);
  expect(getBestInputs(many.slice(1), 0.00000001)).toHaveLength(1);
  expect(getBestInputs([0.1, 0.2, 0.4].map(output), 0.69)).toHaveLength(3);
});
