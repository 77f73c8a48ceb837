/**
 * A transaction of the platform's chain: Bitcoin's form with `nTime`, the time in Unix seconds, directly after the
 * version. The older signature hash covers `nTime`; that of segregated witness (BIP143) does not.
 */
import { bytesToHex, hexToBytes } from "@noble/hashes/utils.js";
import { ByteReader, ByteWriter, varintSize, varSliceSize } from "./byteStream";
import { expectAmount, expectBytes, expectUint32, isUint32 } from "./checks";
import { hash256 } from "./crypto";
import { compile, decompile, OPS } from "./script";

export interface TransactionInput {
  /** The spent transaction's hash in internal byte order: the reverse of the usual id. */
  hash: Uint8Array;
  index: number;
  script: Uint8Array;
  sequence: number;
  witness: Uint8Array[];
}

export interface TransactionOutput {
  /** Base units; 10^8 make a coin. */
  value: number;
  script: Uint8Array;
}

const EMPTY = new Uint8Array();
const ZERO = new Uint8Array(32);
const ONE = new Uint8Array(32).fill(1, 31);
const VALUE_UINT64_MAX = new Uint8Array(8).fill(0xff);
/** Replaces outputs that a signature does not cover. */
const BLANK_OUTPUT = { script: EMPTY, value: VALUE_UINT64_MAX };

const sum = (sizes: number[]) => sizes.reduce((total, size) => total + size, 0);
const vectorSize = (items: Uint8Array[]) => varintSize(items.length) + sum(items.map(varSliceSize));

/** Double SHA-256 of what `write` puts into `size` bytes. */
function digest(size: number, write: (writer: ByteWriter) => void): Uint8Array {
  const bytes = new Uint8Array(size);
  write(new ByteWriter(bytes));
  return hash256(bytes);
}

export class Transaction {
  static readonly DEFAULT_SEQUENCE = 0xffffffff;
  static readonly SIGHASH_ALL = 0x01;
  static readonly SIGHASH_NONE = 0x02;
  static readonly SIGHASH_SINGLE = 0x03;
  static readonly SIGHASH_ANYONECANPAY = 0x80;
  static readonly ADVANCED_TRANSACTION_MARKER = 0x00;
  static readonly ADVANCED_TRANSACTION_FLAG = 0x01;

  version = 1;
  nTime = 0;
  locktime = 0;
  ins: TransactionInput[] = [];
  outs: TransactionOutput[] = [];

  /** Parses the wire format. With `noStrict`, bytes after its end are ignored. */
  static fromBuffer(bytes: Uint8Array, noStrict = false): Transaction {
    const reader = new ByteReader(bytes);
    const tx = new Transaction();
    tx.version = reader.int32();
    tx.nTime = reader.int32();

    const marker = reader.uint8();
    const flag = reader.uint8();
    const hasWitnesses =
      marker === Transaction.ADVANCED_TRANSACTION_MARKER && flag === Transaction.ADVANCED_TRANSACTION_FLAG;
    if (!hasWitnesses) reader.offset -= 2;

    for (let left = reader.varint(); left > 0; left--) {
      const [hash, index, script, sequence] = [reader.slice(32), reader.uint32(), reader.varSlice(), reader.uint32()];
      tx.ins.push({ hash, index, script, sequence, witness: [] });
    }
    for (let left = reader.varint(); left > 0; left--) {
      const [value, script] = [reader.uint64(), reader.varSlice()];
      tx.outs.push({ value, script });
    }
    if (hasWitnesses) {
      for (const input of tx.ins)
        for (let left = reader.varint(); left > 0; left--) input.witness.push(reader.varSlice());
      if (!tx.hasWitnesses()) throw new Error("Transaction has superfluous witness data");
    }
    tx.locktime = reader.uint32();
    if (!noStrict && !reader.atEnd) throw new Error("Transaction has unexpected data");
    return tx;
  }

  static fromHex(hex: string): Transaction {
    return Transaction.fromBuffer(hexToBytes(hex));
  }

  static isCoinbaseHash(hash: Uint8Array): boolean {
    expectBytes(hash, "hash", 32);
    return hash.every((byte) => byte === 0);
  }

  isCoinbase(): boolean {
    return this.ins.length === 1 && Transaction.isCoinbaseHash(this.ins[0].hash);
  }

  /** Returns the index of the input. */
  addInput(hash: Uint8Array, index: number, sequence?: number | null, scriptSig: Uint8Array = EMPTY): number {
    expectBytes(hash, "hash", 32);
    expectUint32(index, "index");
    sequence ??= Transaction.DEFAULT_SEQUENCE;
    expectUint32(sequence, "sequence");
    expectBytes(scriptSig, "script");
    return this.ins.push({ hash, index, script: scriptSig, sequence, witness: [] }) - 1;
  }

  /** Returns the index of the output. */
  addOutput(scriptPubKey: Uint8Array, value: number): number {
    expectBytes(scriptPubKey, "script");
    expectAmount(value, "value");
    return this.outs.push({ script: scriptPubKey, value }) - 1;
  }

  hasWitnesses(): boolean {
    return this.ins.some((input) => input.witness.length > 0);
  }

  byteLength(allowWitness = true): number {
    const plain =
      12 +
      varintSize(this.ins.length) +
      varintSize(this.outs.length) +
      sum(this.ins.map((input) => 40 + varSliceSize(input.script))) +
      sum(this.outs.map((output) => 8 + varSliceSize(output.script)));
    if (!allowWitness || !this.hasWitnesses()) return plain;
    return plain + 2 + sum(this.ins.map((input) => vectorSize(input.witness)));
  }

  weight(): number {
    return 3 * this.byteLength(false) + this.byteLength(true);
  }

  virtualSize(): number {
    return Math.ceil(this.weight() / 4);
  }

  clone(): Transaction {
    const copy = new Transaction();
    copy.version = this.version;
    copy.nTime = this.nTime;
    copy.locktime = this.locktime;
    copy.ins = this.ins.map((input) => ({ ...input, witness: [...input.witness] }));
    copy.outs = this.outs.map((output) => ({ ...output }));
    return copy;
  }

  /** The hash for a signature without SegWit. */
  hashForSignature(inIndex: number, prevOutScript: Uint8Array, hashType: number): Uint8Array {
    expectUint32(inIndex, "input index");
    expectBytes(prevOutScript, "script");
    if (typeof hashType !== "number") throw new TypeError("Expected a number for hash type");
    if (inIndex >= this.ins.length) return ONE.slice();

    const chunks = decompile(prevOutScript);
    if (!chunks) throw new TypeError("Invalid script");
    const script = compile(chunks.filter((chunk) => chunk !== OPS.OP_CODESEPARATOR));

    const tx = this.clone();
    const base = hashType & 0x1f;
    if (base === Transaction.SIGHASH_NONE) tx.outs = [];
    if (base === Transaction.SIGHASH_SINGLE) {
      if (inIndex >= this.outs.length) return ONE.slice();
      const blank = BLANK_OUTPUT as unknown as TransactionOutput; // `writeOutput` accepts its bytes as a value
      tx.outs = tx.outs.slice(0, inIndex + 1).map((output, i) => (i < inIndex ? blank : output));
    }
    const coversSequences = base !== Transaction.SIGHASH_NONE && base !== Transaction.SIGHASH_SINGLE;
    tx.ins.forEach((input, i) => {
      input.script = i === inIndex ? script : EMPTY;
      if (i !== inIndex && !coversSequences) input.sequence = 0;
    });
    if (hashType & Transaction.SIGHASH_ANYONECANPAY) tx.ins = [tx.ins[inIndex]];

    const size = tx.byteLength(false);
    return digest(size + 4, (writer) => {
      tx.#write(writer, false);
      writer.int32(hashType);
    });
  }

  /** The hash for a SegWit signature (BIP143). The input must exist. */
  hashForWitnessV0(inIndex: number, prevOutScript: Uint8Array, value: number, hashType: number): Uint8Array {
    expectUint32(inIndex, "input index");
    expectBytes(prevOutScript, "script");
    expectAmount(value, "value");
    expectUint32(hashType, "hash type");

    const base = hashType & 0x1f;
    const anyoneCanPay = Boolean(hashType & Transaction.SIGHASH_ANYONECANPAY);
    const coversAll = base !== Transaction.SIGHASH_SINGLE && base !== Transaction.SIGHASH_NONE;
    const ownOutput = base === Transaction.SIGHASH_SINGLE ? this.outs.slice(inIndex, inIndex + 1) : [];
    const coveredOutputs = coversAll ? this.outs : ownOutput;

    const hashPrevouts = anyoneCanPay
      ? ZERO
      : digest(36 * this.ins.length, (writer) => this.ins.forEach((input) => writeOutpoint(writer, input)));
    const hashSequence =
      anyoneCanPay || !coversAll
        ? ZERO
        : digest(4 * this.ins.length, (writer) => this.ins.forEach((input) => writer.uint32(input.sequence)));
    const hashOutputs =
      coveredOutputs.length === 0 && !coversAll
        ? ZERO
        : digest(sum(coveredOutputs.map((output) => 8 + varSliceSize(output.script))), (writer) =>
            coveredOutputs.forEach((output) => writeOutput(writer, output)),
          );

    const input = this.ins[inIndex];
    return digest(156 + varSliceSize(prevOutScript), (writer) => {
      writer.int32(this.version);
      writer.slice(hashPrevouts);
      writer.slice(hashSequence);
      writeOutpoint(writer, input);
      writer.varSlice(prevOutScript);
      writer.uint64(value);
      writer.uint32(input.sequence);
      writer.slice(hashOutputs);
      writer.uint32(this.locktime);
      writer.uint32(hashType);
    });
  }

  getHash(forWitness = false): Uint8Array {
    if (forWitness && this.isCoinbase()) return new Uint8Array(32);
    return hash256(this.__toBuffer(undefined, undefined, forWitness));
  }

  /** The transaction id in its usual form. It covers `nTime`, but not the witnesses. */
  getId(): string {
    return bytesToHex(this.getHash(false).reverse());
  }

  /** Writes into `target` from `offset`, or into new bytes. */
  toBuffer(target?: Uint8Array, offset?: number): Uint8Array {
    return this.__toBuffer(target, offset, true);
  }

  toHex(): string {
    return bytesToHex(this.toBuffer());
  }

  setInputScript(index: number, scriptSig: Uint8Array): void {
    expectBytes(scriptSig, "script");
    this.#input(index).script = scriptSig;
  }

  setWitness(index: number, witness: Uint8Array[]): void {
    if (!Array.isArray(witness)) throw new TypeError("Expected a list of bytes for witness");
    for (const item of witness) expectBytes(item, "witness item");
    this.#input(index).witness = witness;
  }

  #input(index: number): TransactionInput {
    if (!isUint32(index) || index >= this.ins.length) throw new TypeError("Expected the position of an input");
    return this.ins[index];
  }

  __toBuffer(target?: Uint8Array, offset?: number, allowWitness = false): Uint8Array {
    const bytes = target ?? new Uint8Array(this.byteLength(allowWitness));
    const writer = new ByteWriter(bytes, offset ?? 0);
    this.#write(writer, allowWitness);
    return offset === undefined ? bytes : bytes.subarray(offset, writer.offset);
  }

  #write(writer: ByteWriter, allowWitness: boolean): void {
    const withWitnesses = allowWitness && this.hasWitnesses();
    writer.int32(this.version);
    writer.int32(this.nTime);
    if (withWitnesses) {
      writer.uint8(Transaction.ADVANCED_TRANSACTION_MARKER);
      writer.uint8(Transaction.ADVANCED_TRANSACTION_FLAG);
    }
    writer.varint(this.ins.length);
    for (const input of this.ins) {
      writeOutpoint(writer, input);
      writer.varSlice(input.script);
      writer.uint32(input.sequence);
    }
    writer.varint(this.outs.length);
    for (const output of this.outs) writeOutput(writer, output);
    if (withWitnesses) {
      for (const input of this.ins) {
        writer.varint(input.witness.length);
        for (const item of input.witness) writer.varSlice(item);
      }
    }
    writer.uint32(this.locktime);
  }
}

function writeOutpoint(writer: ByteWriter, input: TransactionInput): void {
  writer.slice(input.hash);
  writer.uint32(input.index);
}

function writeOutput(writer: ByteWriter, output: TransactionOutput | typeof BLANK_OUTPUT): void {
  if (typeof output.value === "object") writer.slice(output.value);
  else writer.uint64(output.value);
  writer.varSlice(output.script);
}
