import { bytesToHex as hex } from "@noble/hashes/utils.js";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { ECPair, payments, script, Transaction, TransactionBuilder, type HtlcRecord, type KeyPair } from "../index";
import { opcodes } from "../opcodes";
import { verifyInput } from "../verifyInput";

const pairs = [1, 2, 3].map((seed) => ECPair.fromPrivateKey(new Uint8Array(32).fill(seed)));
const [own, other] = pairs;
const pubkey = own.publicKey;
const address = payments.p2pkh({ pubkey }).address!;
const SPENT = "ab".repeat(32);
const INVALIDATES = "No, this would invalidate signatures";

beforeEach(() => void vi.spyOn(console, "warn").mockImplementation(() => {}));
afterEach(() => vi.restoreAllMocks());

const p2pkh = payments.p2pkh({ pubkey }).output!;
const p2pk = payments.p2pk({ pubkey }).output!;
const p2wpkh = payments.p2wpkh({ pubkey }).output!;
const p2ms = payments.p2ms({ m: 2, pubkeys: pairs.map((pair) => pair.publicKey) }).output!;
const inP2sh = (output: Uint8Array) => payments.p2sh({ redeem: { output } }).output!;
const inP2wsh = (output: Uint8Array) => payments.p2wsh({ redeem: { output } }).output!;

const record: HtlcRecord = { sender: address, reciever: address, lock: 500000, secret: "open" };
const htlc = payments.htlc({ htlc: record }).output!;
const value = 100000;

describe("an input of each kind is signed, finished, parsed and accepted; a changed one is not", () => {
  const inner = Object.entries({ p2pkh, p2pk, p2ms });
  type Kind = [name: string, scripts: { output: Uint8Array; redeemScript?: Uint8Array; witnessScript?: Uint8Array }];
  const kinds: Kind[] = [
    ...inner.map(([name, output]): Kind => [name, { output }]),
    ["p2wpkh", { output: p2wpkh }],
    ["htlc", { output: htlc }],
    ["p2sh-htlc", { output: inP2sh(htlc), redeemScript: htlc }],
    ["p2sh-p2wpkh", { output: inP2sh(p2wpkh), redeemScript: p2wpkh }],
    ...inner.flatMap(([name, inside]): Kind[] => {
      const program = inP2wsh(inside);
      const nested = { output: inP2sh(program), redeemScript: program, witnessScript: inside };
      return [
        [`p2sh-${name}`, { output: inP2sh(inside), redeemScript: inside }],
        [`p2wsh-${name}`, { output: program, witnessScript: inside }],
        [`p2sh-p2wsh-${name}`, nested],
      ];
    }),
  ];

  test.each(kinds)("%s", (prevOutScriptType, { output, ...scripts }) => {
    const builder = new TransactionBuilder();
    builder.addInput(SPENT, 1, null, output, prevOutScriptType.includes("htlc") ? record : undefined);
    builder.addOutput(address, value - 100);
    const witnessValue = prevOutScriptType.includes("p2w") ? value : undefined;
    const signers = prevOutScriptType.endsWith("p2ms") ? [pairs[2], own] : [own];
    for (const keyPair of signers) builder.sign({ prevOutScriptType, vin: 0, keyPair, witnessValue, ...scripts });

    const tx = Transaction.fromHex(builder.build().toHex());
    const spent = { script: output, value };
    expect(verifyInput(tx, 0, spent)).toBe(true);
    tx.outs[0].value--;
    expect(verifyInput(tx, 0, spent)).toBe(false);
    tx.outs[0].value++;

    if (!prevOutScriptType.includes("htlc"))
      expect(TransactionBuilder.fromTransaction(tx).build().toHex()).toBe(tx.toHex());
  });
});

function signedBuilder(): TransactionBuilder {
  const builder = new TransactionBuilder();
  builder.addInput(SPENT, 0, null, p2pkh);
  builder.addOutput(address, 1000);
  builder.sign(0, own);
  return builder;
}

test("starts with version 2 and the current time, which can be shifted", () => {
  vi.useFakeTimers({ now: 1_700_000_000_999 });
  const builder = new TransactionBuilder();
  vi.useRealTimers();
  builder.addNTime(-30);
  expect(builder.__TX).toMatchObject({ version: 2, nTime: 1_700_000_000 - 30, locktime: 0 });
});

test("fields that a signature covers can't be changed any more", () => {
  const builder = signedBuilder();
  expect(() => builder.addInput("cd".repeat(32), 0)).toThrow(INVALIDATES);
  expect(() => builder.addOutput(address, 1)).toThrow(INVALIDATES);
  expect(() => builder.setLockTime(1)).toThrow(INVALIDATES);
  expect(() => builder.sign(0, own)).toThrow("Signature already exists");
  expect(() => builder.sign(0, other)).toThrow("Key pair cannot sign for this input");
  expect(() => builder.sign(1, own)).toThrow("No input at index: 1");
  builder.setNTime(5);
});

test("a second owner can complete a partly signed transaction", () => {
  const redeemScript = p2ms;
  const first = new TransactionBuilder();
  first.addInput(SPENT, 0, null, inP2sh(p2ms));
  first.addOutput(address, 1000);
  first.sign(0, pairs[2], redeemScript);
  expect(() => first.build()).toThrow("Not enough information");

  const second = TransactionBuilder.fromTransaction(Transaction.fromHex(first.buildIncomplete().toHex()));
  second.sign(0, own, redeemScript);
  expect(verifyInput(second.build(), 0, { script: inP2sh(p2ms), value })).toBe(true);
});

describe("refuses", () => {
  const withInput = (output?: Uint8Array) => {
    const builder = new TransactionBuilder();
    builder.addInput(SPENT, 0, null, output);
    return builder;
  };
  const ready = (output?: Uint8Array) => {
    const builder = withInput(output);
    builder.addOutput(address, 1000);
    return builder;
  };
  const notOwn = payments.p2pkh({ pubkey: other.publicKey }).output!;

  test.each<[string, () => unknown]>([
    ["coinbase inputs not supported", () => new TransactionBuilder().addInput("00".repeat(32), 0)],
    [`Duplicate TxOut: ${SPENT}:0`, () => withInput().addInput(SPENT, 0)],
    ["Transaction has no inputs", () => new TransactionBuilder().build()],
    ["Transaction has no outputs", () => withInput().build()],
    ["Transaction is not complete", () => ready().build()],
    ["Not enough information", () => ready(p2pkh).build()],
    ["Transaction needs outputs", () => withInput(p2pkh).sign(0, own)],
    [`pubkeyhash not supported (${script.toASM(notOwn)})`, () => ready(notOwn).sign(0, own)],
    ["PrevOutScript is scripthash, requires redeemScript", () => ready(inP2sh(p2pkh)).sign(0, own)],
    ["Redeem script inconsistent with prevOutScript", () => ready(inP2sh(p2pkh)).sign(0, own, p2pk)],
    ['Unknown prevOutScriptType "p2tr"', () => ready(p2pkh).sign({ prevOutScriptType: "p2tr", vin: 0, keyPair: own })],
    [
      "input #0 is not of type p2sh-p2wpkh: pubkeyhash",
      () => ready(p2pkh).sign({ prevOutScriptType: "p2sh-p2wpkh", vin: 0, keyPair: own }),
    ],
    ["p2wpkh requires witnessValue", () => ready().sign({ prevOutScriptType: "p2wpkh", vin: 0, keyPair: own })],
    [
      "Inconsistent network",
      () => ready(p2pkh).sign(0, ECPair.fromPrivateKey(own.privateKey!, { network: { ...own.network } })),
    ],
    [
      "Transaction has absurd fees",
      () => {
        const builder = ready(inP2sh(p2wpkh));
        builder.sign(0, own, p2wpkh, undefined, 10_000_000);
        builder.build();
      },
    ],
  ])("%s", (message, act) => {
    expect(act).toThrow(message);
  });
});

describe("HTLC outputs", () => {
  test("a secret and its hash give the same script, which is recognised only with a lock of three bytes", async () => {
    const { classify, crypto } = await import("../index");
    const { secret, ...rest } = record;
    const hashed = payments.htlc({ htlc: { ...rest, secrethash: hex(crypto.sha256(secret!)) } }).output!;
    expect(hex(hashed)).toBe(hex(htlc));
    expect([htlc.length, hex(htlc.slice(0, 4)), hex(htlc.slice(61, 65))]).toEqual([93, "7663a820", "0320a107"]);
    expect(classify.output(htlc)).toBe("htlc");
    const late = payments.htlc({ htlc: { ...record, lock: 8388608 } }).output!;
    expect([late.length, classify.output(late)]).toEqual([94, "nonstandard"]);
  });

  test("with OP_IFDUP as the first opcode, the sender can spend the output, but only after the lock time", () => {
    const payment = { sender: address, reciever: payments.p2pkh({ pubkey: other.publicKey }).address!, lock: 500000 };
    const output = payments.htlc({ htlc: { ...payment, secret: "open" } }).output!;
    output[0] = opcodes.OP_IFDUP;
    expect(payments.htlc({ output }).htlc).toMatchObject(payment);
    const canSpend = (keyPair: KeyPair, locktime: number, sequence: number | null, secret?: string) => {
      const builder = new TransactionBuilder();
      builder.setLockTime(locktime);
      builder.addInput(SPENT, 0, sequence, output, secret ? { ...payment, secret } : undefined);
      builder.addOutput(address, 1000);
      builder.sign({ prevOutScriptType: "htlc", vin: 0, keyPair });
      return verifyInput(builder.build(), 0, { script: output, value });
    };
    expect(canSpend(own, 500000, 0xfffffffe)).toBe(true);
    expect(canSpend(own, 499999, 0xfffffffe), "too early").toBe(false);
    expect(canSpend(own, 500000, null), "a final input, for which no lock time counts").toBe(false);
    expect(canSpend(own, 1_700_000_000, 0xfffffffe), "a time in place of a height").toBe(false);
    expect(canSpend(own, 500000, 0xfffffffe, "open"), "with the secret").toBe(false);
    expect(canSpend(other, 0, null, "open")).toBe(true);
    expect(canSpend(other, 0, null, "another")).toBe(false);
    expect(canSpend(other, 500000, 0xfffffffe), "the receiver without the secret").toBe(false);
  });

  test("refuses a record without secret, and no data at all", () => {
    expect(() => payments.htlc({ htlc: { ...record, secret: undefined } }).output).toThrow(TypeError);
    expect(() => payments.htlc({})).toThrow("Not enough data");
  });
});
