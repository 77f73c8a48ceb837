/** A node that lists outputs wrongly can't make anybody pay too much. */
import { beforeEach, describe, expect, test } from "vitest";
import { bitcoin } from "#entities/platform/chain/index";
import { Comment, ContentBoost, UserInfo, type ChainRecord } from "#entities/platform/records/index";
import { address, calls, chain, disturb, fund, minutes, openPage, second } from "./testPages";
import type { UnspentOutput } from "./unspents";

const COIN = 1e8;
const held = () => chain.unspent([address]).reduce((sum, { value }) => sum + value, 0);

function fill<T extends ChainRecord>(record: T, values: object): T {
  for (const [name, value] of Object.entries(values)) (record as any)[name].set(value); // every field has `set`
  return record;
}

const profile = () => fill(new UserInfo(), { name: "Alice", language: "en", keys: Array(12).fill("key") });
const comment = () => fill(new Comment("a".repeat(64)), { message: "hello" });
const boost = () => fill(new ContentBoost("a".repeat(64)), { amount: 1 });

/** Changes how the node lists the outputs from now on. */
function list(change: (output: UnspentOutput) => object): void {
  const lie = (call: () => unknown) => (call() as UnspentOutput[]).map((output) => ({ ...output, ...change(output) }));
  disturb.txunspent = Array(1000).fill(lie);
}

beforeEach(() => {
  chain.publish(address, { kind: "userInfo", data: { ...profile().export(), n: "Anna" } });
  fund(5, 5, 5);
});

async function submit(record: ChainRecord): Promise<void> {
  const queue = openPage();
  queue.addAccount(address);
  void queue.addActionAndSendIfCan(record, null, address).catch(() => {});
  await minutes(5);
}

test.each<[string, () => ChainRecord, number]>([
  ["a profile", profile, 1],
  ["a comment", comment, 1],
  ["a boost", boost, COIN + 1],
])("%s costs what it should though a node lists the outputs below their value", async (_kind, make, price) => {
  list(({ amount }) => ({ amount: amount / 2 }));
  await submit(make());
  expect(15 * COIN - held()).toBe(price);
});

test("a node that returns a wrong transaction causes no delay while another returns the right one", async () => {
  list(({ amount }) => ({ amount: amount / 2 }));
  disturb.proof = Array(9).fill(() => ({}));
  second.answer = (_method, call) => call();
  await submit(boost());
  expect(15 * COIN - held()).toBe(COIN + 1);
});

describe("no payment is made", () => {
  test.each<[string, (output: UnspentOutput) => object]>([
    ["outputs that don't exist", () => ({ vout: 7 })],
    ["transactions that don't exist", () => ({ txid: "f".repeat(64) })],
    ["another's scripts", ({ scriptPubKey }) => ({ scriptPubKey: scriptPubKey.replace(/..88ac$/, "0088ac") })],
  ])("when the node lists %s", async (_lie, change) => {
    list(change);
    await submit(boost());
    expect(held()).toBe(15 * COIN);
  });

  test.each<[string, (hex: string) => unknown]>([
    ["nothing", () => ({})],
    ["a part of it", (hex) => hex.slice(0, -20)],
    ["a different one", () => [...chain.transactions.values()][0].hex],
    ["one with other amounts", (hex) => hex.replace("0065cd1d00000000", "0065cd0d00000000")],
  ])("when the node returns %s instead of the transaction", async (_lie, change) => {
    list(({ amount }) => ({ amount: amount / 2 }));
    disturb.proof = Array(1000).fill((call: () => string) => change(call()));
    await submit(boost());
    expect(held()).toBe(15 * COIN);
  });
});

test("an output with an impossible amount is corrected once, without a loop", async () => {
  const made = new bitcoin.Transaction();
  made.addInput(new Uint8Array(32), 0);
  made.outs.push({ script: bitcoin.address.toOutputScript(address), value: 2 ** 53 - 5 });
  disturb.proof = [() => made.toHex()];
  const { verifiedTransactions } = openPage();
  const scriptPubKey = Buffer.from(made.outs[0].script).toString("hex");
  const output = await verifiedTransactions.verifyOutput({
    txid: made.getId(),
    vout: 0,
    address,
    amount: 1,
    scriptPubKey,
  });
  expect(await verifiedTransactions.verifyOutput(output!)).toBe(output);
});

test("each transaction is fetched once", async () => {
  const queue = openPage();
  queue.addAccount(address);
  for (const text of ["one", "two"]) {
    await queue.addActionAndSendIfCan(fill(comment(), { message: text }), null, address);
    chain.mine();
    await queue.addAccount(address).loadUnspents();
  }
  expect(calls.filter((method) => method === "proof").length).toBeLessThanOrEqual(2);
});

test("the author of a comment is its signer, whatever transaction a node returns", async () => {
  const { transaction } = await openPage().addActionAndSendIfCan(comment(), null, address);
  expect(await openPage().verifiedTransactions.author(transaction!)).toBe(address);
  disturb.proof = Array(2).fill(() => [...chain.transactions.values()][0].hex);
  await expect(openPage().verifiedTransactions.author(transaction!)).rejects.toBeDefined();

  const unusual = bitcoin.Transaction.fromHex(chain.transactions.get(transaction!)!.hex);
  unusual.ins[0].script = new Uint8Array();
  disturb.proof = [() => unusual.toHex()];
  expect(await openPage().verifiedTransactions.author(unusual.getId())).toBe(address);
});
