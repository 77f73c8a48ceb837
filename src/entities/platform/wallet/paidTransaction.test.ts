/** A single node can neither invent nor deny a payment, and its details come from the signed transaction. */
import { expect, test, vi } from "vitest";
import { bitcoin } from "#entities/platform/chain/index";
import {
  address as from,
  chain,
  disconnected,
  disturb,
  fund,
  minutes,
  openPage,
  second,
} from "#entities/platform/queue/testPages";
import { Transaction } from "#entities/platform/records/index";
import { findTransaction } from "./paidTransaction";
import { planTransfer, sendTransfer, unannouncedTransfers } from "./transfers";

vi.mock("#entities/platform/appInitializer", () => ({}));
Object.assign(globalThis, { bitcoin, Transaction });

const COIN = 1e8;
const keyPair = bitcoin.ECPair.fromPrivateKey(new Uint8Array(32).fill(9));
const to = bitcoin.payments.p2pkh({ pubkey: keyPair.publicKey }).address!;
const honest = (_method: string, call: () => unknown) => call();
const farBehind: typeof honest = (method, call) =>
  method === "getmissedinfo" ? [{ time: 1 }] : method === "getnodeinfo" ? call() : Promise.reject({ code: -5 });

async function pay() {
  fund(5);
  const queue = openPage();
  await sendTransfer(queue, await planTransfer(queue, { from, to }, COIN, "exclude"), {});
  const [{ txId }] = unannouncedTransfers(queue, from);
  return { queue, txId };
}

test.each<[string, unknown, typeof honest | undefined]>([
  ["both nodes have it", { isMined: true }, honest],
  ["the other node doesn't know it", "unclear", () => Promise.reject({ code: -5 })],
  ["the other node doesn't respond", { isMined: false }, disconnected],
  ["the other node lags", { isMined: false }, farBehind],
  ["there is only one node", { isMined: true }, undefined],
])("a payment: %s", async (_case, expected, answer) => {
  const { txId } = await pay();
  chain.mine();
  second.answer = answer;
  const lie = (call: () => unknown) => ({ ...(call() as object), vin: [{ address: to }], vout: [] });
  disturb.getrawtransaction = [lie];
  const found = await findTransaction(txId, openPage());
  if (typeof expected === "string") return expect(found).toBe(expected);
  if (!found || found === "unclear") return expect.unreachable();
  expect([found.payers, found.paidTo(to), found.paidTo("P nobody")]).toEqual([[from], COIN, 0]);
  expect(found).toMatchObject(expected as object);
});

test.each<[string, unknown, typeof honest]>([
  ["neither node has it", null, honest],
  ["the other node returns a wrong one", "unclear", () => ({ txid: "f".repeat(64), confirmations: 9 })],
  ["the other node doesn't respond", "unclear", disconnected],
])("no payment: %s", async (_case, expected, answer) => {
  second.answer = answer;
  expect(await findTransaction("f".repeat(64), openPage())).toBe(expected);
});

test("two nodes are enough when a third never responds", async () => {
  const { txId } = await pay();
  chain.mine();
  second.answer = honest;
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
