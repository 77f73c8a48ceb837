/** Reads outputs, payloads and signatures of transactions, and builds the transactions that the controls send. */
import { randomBytes } from "node:crypto";
import {
  address,
  crypto,
  ECPair,
  opcodes,
  payments,
  script,
  Transaction,
  type KeyPair,
} from "#entities/platform/chain/index";
import { verifyInput } from "#entities/platform/chain/verifyInput";
import { hashText, type ChainRecord } from "./records.ts";

export const COIN = 100_000_000;

export interface Output {
  txid: string;
  vout: number;
  /** Empty for an output without an address, such as a payload. */
  address: string;
  /** Units of 10^-8 coin. */
  value: number;
  /** Hexadecimal. */
  script: string;
}

export interface ChainTransaction {
  txid: string;
  hex: string;
  /** The sender's address: the owner of the first input. Empty for payments from the controls. */
  author: string;
  /** Unix seconds. */
  time: number;
  /** Null until the transaction is mined. */
  height: number | null;
  record?: ChainRecord;
}

const hex = (bytes: Uint8Array) => Buffer.from(bytes).toString("hex");

export function outputsOf(transaction: Transaction): Output[] {
  const txid = transaction.getId();
  return transaction.outs.map((output, vout) => {
    return { txid, vout, address: addressOf(output.script), value: output.value, script: hex(output.script) };
  });
}

function addressOf(outputScript: Uint8Array): string {
  try {
    return address.fromOutputScript(outputScript);
  } catch {
    return "";
  }
}

/** The output that an input spends, as "txid:vout". */
export const outpointOf = (input: { hash: Uint8Array; index: number }) =>
  `${hex(Uint8Array.from(input.hash).reverse())}:${input.index}`;

/** The data of the first output, when that is a payload. */
export function payloadOf(transaction: Transaction): Uint8Array[] | undefined {
  const chunks = script.decompile(transaction.outs[0]?.script ?? new Uint8Array()) ?? [];
  if (chunks[0] !== opcodes.OP_RETURN) return undefined;
  return chunks.slice(1).map((chunk) => (typeof chunk === "number" ? new Uint8Array() : chunk));
}

/** Whether the input has a valid signature for the output. */
export function hasValidSignature(
  transaction: Transaction,
  index: number,
  { script: hexScript, value }: Output,
): boolean {
  try {
    return verifyInput(transaction, index, { script: Buffer.from(hexScript, "hex"), value });
  } catch {
    return false; // a malformed signature or script
  }
}

/** The public key of the first input; undefined if the input has no such key. */
export function signerOf({ ins }: Transaction): KeyPair | undefined {
  const key = script.decompile(ins[0].script)?.at(-1);
  return typeof key === "object" && key.length === 33 ? ECPair.fromPublicKey(key) : undefined;
}

export const recordHash = (text: string): Uint8Array => crypto.hash256(text);

/** A transaction that creates coins out of nothing, or publishes a record in an account's name. */
export function chainTransaction(
  pay: { address: string; value: number }[],
  record?: ChainRecord,
  author?: KeyPair,
  time = 0,
): Transaction {
  const transaction = new Transaction();
  transaction.version = 2;
  transaction.nTime = time;
  transaction.addInput(randomBytes(32), 0);
  if (record) {
    const data = [Buffer.from(record.kind), recordHash(hashText(record) ?? "")];
    transaction.addOutput(payments.embed({ data }).output!, 0);
  }
  for (const { address: to, value } of pay) transaction.addOutput(address.toOutputScript(to), value);
  if (author) transaction.setInputScript(0, script.compile([signatureOf(author, transaction), author.publicKey]));
  return transaction;
}

/** Random bytes if the private key is unknown. */
function signatureOf(author: KeyPair, transaction: Transaction): Uint8Array {
  if (!author.privateKey) return randomBytes(71);
  const spent = payments.p2pkh({ pubkey: author.publicKey }).output!;
  const hash = transaction.hashForSignature(0, spent, Transaction.SIGHASH_ALL);
  return script.signature.encode(author.sign(hash), Transaction.SIGHASH_ALL);
}
