/** A single node can neither invent nor deny a payment, and its details come from the signed transaction. */
import { expect, test, vi } from "vitest";
import { bitcoin } from "#entities/platform/chain/index";
import {
  address as from,
  chain,
  disconnected,
  fund,
  honest,
  minutes,
  nextReplies,
  openPage,
  secondNode,
} from "#entities/platform/queue/testPages";
import { Transaction } from "#entities/platform/records/index";
import { findTransaction } from "./paidTransaction";
import { planTransfer, sendTransfer, unannouncedTransfers } from "./transfers";

vi.mock("#entities/platform/appInitializer", () => ({}));
Object.assign(globalThis, { bitcoin, Transaction });

const COIN = 1e8;
const keyPair = bitcoin.ECPair.fromPrivateKey(new Uint8Array(32).fill(9));
const to = bitcoin.payments.p2pkh({ pubkey: keyPair.publicKey }).address!;
const unknownTransaction = () => Promise.reject({ code: -5 });
/** The reply of a node that has no recent block. */
const farBehind: typeof honest = (method, call) => {
  if (method === "getmissedinfo") return [{ time: 1 }];
  return method === "getnodeinfo" ? call() : unknownTransaction();
};

/** Pays one coin. */
async function pay() {
  fund(5);
  const queue = openPage();
  await sendTransfer(queue, await planTransfer(queue, { from, to }, COIN, "exclude"), {});
  const [{ txId }] = unannouncedTransfers(queue, from);
  return { queue, txId };
}

test.each<[string, boolean, typeof honest | undefined]>([
  ["both nodes have it", true, honest],
  ["there is only one node", true, undefined],
  ["the other node doesn't respond", false, disconnected],
  ["the other node lags", false, farBehind],
])("a mined payment is found if %s, and counts as mined: %s", async (_case, isMined, reply) => {
  const { txId } = await pay();
  chain.mine();
  secondNode.reply = reply;
  const lie = (call: () => unknown) => ({ ...(call() as object), vin: [{ address: to }], vout: [] });
  nextReplies.getrawtransaction = [lie];
  const found = await findTransaction(txId, openPage());
  if (!found || found === "unclear") return expect.unreachable();
  expect(found).toMatchObject({ isMined, payers: [from] });
  expect(found.paidTo(to)).toBe(COIN);
  expect(found.paidTo("P nobody")).toBe(0);
});

test("a mined payment is unclear if the other node doesn't know it", async () => {
  const { txId } = await pay();
  chain.mine();
  secondNode.reply = unknownTransaction;
  expect(await findTransaction(txId, openPage())).toBe("unclear");
});

test.each<[string, unknown, typeof honest]>([
  ["missing if neither node has it", null, honest],
  ["unclear if the other node returns a wrong one", "unclear", () => ({ txid: "f".repeat(64), confirmations: 9 })],
  ["unclear if the other node doesn't respond", "unclear", disconnected],
])("an invented payment is %s", async (_case, expected, reply) => {
  secondNode.reply = reply;
  expect(await findTransaction("f".repeat(64), openPage())).toBe(expected);
});

test("two nodes are enough when a third never responds", async () => {
  const { txId } = await pay();
  chain.mine();
  secondNode.reply = honest;
  const page = openPage();
  const { rpc } = page.api;
  const [first, other] = page.api.get.proxies();
  page.api.get.proxies = () => [first, other, { id: "third" } as typeof first];
  page.api.rpc = async (...call) => (call[2]?.proxy === "third" ? {} : rpc(...call));
  expect(await findTransaction(txId, page)).toMatchObject({ isMined: true, hasQuorum: true });
  expect(await findTransaction("f".repeat(64), page)).toBe(null);
});

test("finds the payer of a SegWit input, but not of coinbase inputs", async () => {
  const { address, output } = bitcoin.payments.p2wpkh({ pubkey: keyPair.publicKey });
  const given = chain.pay(address!, [COIN]);
  const builder = new bitcoin.TransactionBuilder();
  builder.addInput(given, 0, undefined, output);
  builder.addOutput(from, COIN - 10_000);
  builder.sign({ prevOutScriptType: "p2wpkh", vin: 0, keyPair, witnessValue: COIN });
  const txId = chain.send(builder.build().toHex());
  expect(await findTransaction(txId, openPage())).toMatchObject({ payers: [to] });
  await expect(findTransaction(given, openPage())).rejects.toBeDefined();
});

test("a payment that the sender's device still broadcasts is not reported as missing", async () => {
  const { queue, txId } = await pay();
  chain.drop(txId);
  expect(await findTransaction(txId, queue)).toBe("unclear");
  await minutes(30);
  expect(await findTransaction(txId, queue)).toMatchObject({ payers: [from] });
});
