import { bytesToHex as hex, concatBytes, hexToBytes as bytes } from "@noble/hashes/utils.js";
import { describe, expect, test } from "vitest";
import { script, Transaction } from "./index";

const { OPS } = script;
const id = (digit: string) => bytes(digit.repeat(64));

function sample(): Transaction {
  const tx = new Transaction();
  tx.version = 2;
  tx.nTime = 256;
  tx.addInput(id("1"), 0);
  tx.addInput(id("2"), 7, 5, bytes("51"));
  tx.addOutput(bytes("6a"), 0);
  tx.addOutput(bytes("51"), 21e14);
  return tx;
}

test("serialises and parses the wire format", () => {
  const empty = "0100000000000000000000000000";
  expect(new Transaction().toHex()).toBe(empty);
  expect(Transaction.fromHex(empty)).toEqual(new Transaction());

  const plain = sample();
  expect(plain.toHex()).toMatch(/^0200000000010000/);
  expect(Transaction.fromHex(plain.toHex())).toEqual(plain);
  expect(plain.virtualSize()).toBe(plain.byteLength());

  const witnessed = sample();
  witnessed.setWitness(1, [new Uint8Array(300), new Uint8Array()]);
  expect(Transaction.fromHex(witnessed.toHex())).toEqual(witnessed);
  expect(witnessed.getId()).toBe(plain.getId());
  expect(witnessed.getHash(true)).not.toEqual(witnessed.getHash());

  const target = new Uint8Array(plain.byteLength() + 5);
  expect(hex(plain.toBuffer(target, 5))).toBe(plain.toHex());
  expect(() => plain.toBuffer(target, 6)).toThrow();
});

test("refuses anything but exactly one transaction", () => {
  const wire = sample().toBuffer();
  const longer = concatBytes(wire, new Uint8Array(1));
  expect(() => Transaction.fromBuffer(longer)).toThrow("Transaction has unexpected data");
  expect(Transaction.fromBuffer(longer, true)).toEqual(sample());
  expect(() => Transaction.fromBuffer(wire.subarray(0, 30))).toThrow("Cannot read slice out of bounds");
  expect(() => Transaction.fromBuffer(wire.subarray(0, -1))).toThrow(RangeError);
  const noWitness = `${"00".repeat(8)}000100000000000000`;
  expect(() => Transaction.fromHex(noWitness)).toThrow("Transaction has superfluous witness data");
  const hugeValue = `${"00".repeat(8)}0001${"ff".repeat(8)}0000000000`;
  expect(() => Transaction.fromHex(hugeValue.replace("0001f", "0002f"))).toThrow("RangeError: value out of range");
});

test("refuses amounts and times that do not fit", () => {
  expect(() => sample().addOutput(new Uint8Array(), 21e14 + 1)).toThrow(TypeError);
  expect(() => sample().addOutput(new Uint8Array(), 0.5)).toThrow(TypeError);
  const late = sample();
  late.nTime = 2 ** 31;
  expect(() => late.toHex()).toThrow(RangeError);
});

describe("signature hashes", () => {
  /** The native P2WPKH and the P2SH-P2WPKH example of BIP143. */
  test.each([
    {
      inputs: [
        ["fff7f7881a8099afa6940d42d1e7f6362bec38171ea3edf433541db4e4ad969f", 0, 0xffffffee],
        ["ef51e1b804cc89d182d279655c3aa89e815b1b309fe287d9b2b55d57b90ec68a", 1, 0xffffffff],
      ] as const,
      outputs: [
        ["76a9148280b37df378db99f66f85c95a783a76ac7a6d5988ac", 112340000],
        ["76a9143bde42dbee7e4dbe6a21b2d50ce2f0167faa815988ac", 223450000],
      ] as const,
      locktime: 17,
      signed: ["76a9141d0f172a0ecb48aee1be1f2687d2963ae33f71a188ac", 600000000] as const,
      hash: "c37af31116d1b27caf68aae9e3ac82f1477929014d5b917657d0eb49478cb670",
    },
    {
      inputs: [["db6b1b20aa0fd7b23880be2ecbd4a98130974cf4748fb66092ac4d3ceb1a5477", 1, 0xfffffffe]] as const,
      outputs: [
        ["76a914a457b684d7f0d539a46a45bbc043f35b59d0d96388ac", 199996600],
        ["76a914fd270b1ee6abcaea97fea7ad0402e8bd8ad6d77c88ac", 800000000],
      ] as const,
      locktime: 1170,
      signed: ["76a91479091972186c449eb1ded22b78e40d009bdf008988ac", 1000000000] as const,
      hash: "64f3b0f4dd2bb3aa1ce8566d220cc74dda9df97d8490cc81d89d735c92e59fb6",
    },
  ])("published vector of BIP143 %#", ({ inputs, outputs, locktime, signed, hash }) => {
    const tx = new Transaction();
    tx.locktime = locktime;
    for (const [spent, index, sequence] of inputs) tx.addInput(bytes(spent), index, sequence);
    for (const [output, value] of outputs) tx.addOutput(bytes(output), value);
    const position = inputs.length - 1;
    expect(hex(tx.hashForWitnessV0(position, bytes(signed[0]), signed[1], 1))).toBe(hash);
    tx.nTime = 9;
    expect(hex(tx.hashForWitnessV0(position, bytes(signed[0]), signed[1], 1))).toBe(hash);
  });

  const { SIGHASH_ALL: ALL, SIGHASH_NONE: NONE, SIGHASH_SINGLE: SINGLE, SIGHASH_ANYONECANPAY: ONE_INPUT } = Transaction;
  const changes: Record<string, (tx: Transaction) => void> = {
    time: (tx) => (tx.nTime = 1),
    "other input": (tx) => (tx.ins[1].hash = id("3")),
    "other sequence": (tx) => (tx.ins[1].sequence = 1),
    "own output": (tx) => (tx.outs[0].value = 1),
    "other output": (tx) => (tx.outs[1].value = 1),
  };
  test.each([
    [ALL, Object.keys(changes)],
    [NONE, ["time", "other input"]],
    [SINGLE, ["time", "other input", "own output"]],
    [ALL | ONE_INPUT, ["time", "own output", "other output"]],
    [SINGLE | ONE_INPUT, ["time", "own output"]],
  ])("what a signature of type %i covers", (hashType, covered) => {
    const hashOf = (tx: Transaction) => hex(tx.hashForSignature(0, bytes("51"), hashType));
    const changing = Object.keys(changes).filter((name) => {
      const tx = sample();
      changes[name](tx);
      return hashOf(tx) !== hashOf(sample());
    });
    expect(changing).toEqual(covered);
  });

  test("code separators are left out, and a missing input or output gives the number 1", () => {
    const tx = sample();
    const separated = script.compile([OPS.OP_1, OPS.OP_CODESEPARATOR]);
    expect(tx.hashForSignature(0, separated, ALL)).toEqual(tx.hashForSignature(0, bytes("51"), ALL));
    tx.outs.pop();
    const one = "1".padStart(64, "0");
    expect([tx.hashForSignature(2, separated, ALL), tx.hashForSignature(1, separated, SINGLE)].map(hex)).toEqual([
      one,
      one,
    ]);
  });
});

test("converts a script to text and back", () => {
  for (const text of ["", "OP_DUP OP_HASH160 abcd OP_EQUALVERIFY", "OP_0 OP_1NEGATE OP_16"])
    expect(script.toASM(script.fromASM(text))).toBe(text);
  expect(script.toASM(script.fromASM("OP_DUP  81 05"))).toBe("OP_DUP OP_0 OP_1NEGATE OP_5");
  expect(() => script.fromASM("OP_DUP abc")).toThrow(TypeError);
});
