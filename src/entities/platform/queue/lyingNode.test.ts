/** A node that lists outputs wrongly can't make anybody pay too much. */
import { beforeEach, describe, expect, test } from "vitest";
import { bitcoin } from "#entities/platform/chain/index";
import { ContentBoost, type ChainRecord } from "#entities/platform/records/index";
import {
  address,
  balanceOnChain,
  calls,
  chain,
  comment,
  fund,
  honest,
  minutes,
  nextReplies,
  openPage,
  profile,
  registerAccount,
  secondNode,
} from "./testPages";
import type { UnspentOutput } from "./unspents";

const COIN = 1e8;
/** What the account has at the start of each test, in units. */
const INITIAL = 15 * COIN;

function boost(): ContentBoost {
  const record = new ContentBoost("a".repeat(64));
  record.amount.set(1);
  return record;
}

/** Changes how the node lists the outputs from now on. */
function changeListedOutputs(change: (output: UnspentOutput) => object): void {
  const lie = (call: () => unknown) => (call() as UnspentOutput[]).map((output) => ({ ...output, ...change(output) }));
  nextReplies.txunspent = Array(1000).fill(lie);
}

beforeEach(() => {
  registerAccount();
  fund(5, 5, 5);
});

/** Sends the record from a new page, whether that succeeds or not. */
async function submit(record: ChainRecord): Promise<void> {
  const queue = openPage();
  queue.addAccount(address);
  void queue.addActionAndSendIfCan(record, null, address).catch(() => {});
  await minutes(5);
}

test.each<[string, ChainRecord, number]>([
  ["a profile", profile("Anna"), 1],
  ["a comment", comment("hello"), 1],
  ["a boost", boost(), COIN + 1],
])("%s costs what it should though a node lists the outputs below their value", async (_kind, record, price) => {
  changeListedOutputs(({ amount }) => ({ amount: amount / 2 }));
  await submit(record);
  expect(INITIAL - balanceOnChain()).toBe(price);
});

test("a node that returns a wrong transaction causes no delay while another returns the right one", async () => {
  changeListedOutputs(({ amount }) => ({ amount: amount / 2 }));
  nextReplies.proof = Array(9).fill(() => ({}));
  secondNode.reply = honest;
  await submit(boost());
  expect(INITIAL - balanceOnChain()).toBe(COIN + 1);
});

/** As in a transaction: units in hex, the lowest byte first. */
const FIVE_COINS = "0065cd1d00000000";

describe("no payment is made", () => {
  test.each<[string, (output: UnspentOutput) => object]>([
    ["outputs that don't exist", () => ({ vout: 7 })],
    ["transactions that don't exist", () => ({ txid: "f".repeat(64) })],
    ["another's scripts", ({ scriptPubKey }) => ({ scriptPubKey: scriptPubKey.replace(/..88ac$/, "0088ac") })],
  ])("when the node lists %s", async (_lie, change) => {
    changeListedOutputs(change);
    await submit(boost());
    expect(balanceOnChain()).toBe(INITIAL);
  });

  test.each<[string, (hex: string) => unknown]>([
    ["nothing", () => ({})],
    ["a part of it", (hex) => hex.slice(0, -20)],
    ["a different one", () => [...chain.transactions.values()][0].hex],
    ["one with other amounts", (hex) => hex.replace(FIVE_COINS, "0065cd0d00000000")],
  ])("when the node returns %s instead of the transaction", async (_lie, change) => {
    // a payment that relies on these amounts would cost too much
    changeListedOutputs(({ amount }) => ({ amount: amount / 2 }));
    nextReplies.proof = Array(1000).fill((call: () => string) => change(call()));
    await submit(boost());
    expect(balanceOnChain()).toBe(INITIAL);
  });
});

test("an output with an impossible amount is corrected once, without a loop", async () => {
  const made = new bitcoin.Transaction();
  made.addInput(new Uint8Array(32), 0);
  made.outs.push({ script: bitcoin.address.toOutputScript(address), value: 2 ** 53 - 5 });
  nextReplies.proof = [() => made.toHex()];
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
    await queue.addActionAndSendIfCan(comment(text), null, address);
    chain.mine();
    await queue.addAccount(address).loadUnspents();
  }
  expect(calls.filter((method) => method === "proof").length).toBeLessThanOrEqual(2);
});

test("the author of a comment is its signer, and a wrong transaction is refused", async () => {
  const { transaction } = await openPage().addActionAndSendIfCan(comment("hello"), null, address);
  expect(await openPage().verifiedTransactions.author(transaction!)).toBe(address);
  nextReplies.proof = Array(2).fill(() => [...chain.transactions.values()][0].hex);
  await expect(openPage().verifiedTransactions.author(transaction!)).rejects.toBeDefined();

  // without a signature, the author is the owner of the spent output
  const unsigned = bitcoin.Transaction.fromHex(chain.transactions.get(transaction!)!.hex);
  unsigned.ins[0].script = new Uint8Array();
  nextReplies.proof = [() => unsigned.toHex()];
  expect(await openPage().verifiedTransactions.author(unsigned.getId())).toBe(address);
});
