/** Builds a transaction step by step: inputs, outputs, a signature for each input, and the result. */
import { bytesToHex, hexToBytes } from "@noble/hashes/utils.js";
import { toOutputScript } from "../address";
import { expectAmount, expectUint32, sameBytes } from "../checks";
import { types } from "../classify";
import { networks, type Network } from "../networks";
import type { HtlcRecord } from "../payments/index";
import { signature as scriptSignature } from "../script";
import { Transaction } from "../transaction";
import { expandInput, expandOutput, fixMultisigOrder } from "./expand";
import { finishInput } from "./finishInput";
import { prepareInput } from "./prepareInput";
import { checkSignArguments, type InputSigner, type TxbSignArg } from "./signArguments";
import { canSign, existingSignatures, type SigningRecord } from "./signingRecord";

export type { InputSigner, TxbSignArg } from "./signArguments";

const INVALIDATES = "No, this would invalidate signatures";
const POSITIONAL_WARNING =
  "DEPRECATED: TransactionBuilder sign method arguments will change in v6, please use the TxbSignArg interface";

/** Optional data about an input that is added. */
interface InputDetails {
  sequence?: number | null;
  prevOutScript?: Uint8Array;
  value?: number;
  htlc?: HtlcRecord;
  script?: Uint8Array;
  witness?: Uint8Array[];
}

export class TransactionBuilder {
  readonly network: Network;
  /** Base units per virtual byte, above which `build` refuses. */
  maximumFeeRate: number;
  __TX = new Transaction();
  __INPUTS: SigningRecord[] = [];
  __PREV_TX_SET = new Set<string>();
  __USE_LOW_R = false;

  constructor(network: Network = networks.bitcoin, maximumFeeRate = 2500) {
    this.network = network;
    this.maximumFeeRate = maximumFeeRate;
    this.__TX.version = 2;
    this.__TX.nTime = Math.floor(Date.now() / 1000);
  }

  static fromTransaction(transaction: Transaction, network?: Network): TransactionBuilder {
    const builder = new TransactionBuilder(network);
    builder.setVersion(transaction.version);
    builder.setLockTime(transaction.locktime);
    builder.setNTime(transaction.nTime);
    for (const output of transaction.outs) builder.addOutput(output.script, output.value);
    for (const input of transaction.ins) builder.#addInput(input.hash, input.index, input);
    builder.__INPUTS.forEach((record, vin) => fixMultisigOrder(record, transaction, vin));
    return builder;
  }

  setLowR(setting = true): boolean {
    if (typeof setting !== "boolean") throw new TypeError("Expected true or false");
    this.__USE_LOW_R = setting;
    return setting;
  }

  setLockTime(locktime: number): void {
    expectUint32(locktime, "locktime");
    if (this.#hashTypes().length) throw new Error(INVALIDATES);
    this.__TX.locktime = locktime;
  }

  /** Call it before signing: signatures cover the time. */
  setNTime(time: number): void {
    expectUint32(time, "time");
    this.__TX.nTime = time;
  }

  /** Call it before signing: signatures cover the time. */
  addNTime(seconds: number): void {
    this.__TX.nTime += seconds;
  }

  /** Call it before signing: signatures cover the version. */
  setVersion(version: number): void {
    expectUint32(version, "version");
    this.__TX.version = version;
  }

  /** `txHash` is a transaction's id, the transaction, or its hash in internal byte order. Returns the index. */
  addInput(
    txHash: string | Uint8Array | Transaction,
    vout: number,
    sequence?: number | null,
    prevOutScript?: Uint8Array,
    htlc?: HtlcRecord,
  ): number {
    if (!this.#mayChangeInputs()) throw new Error(INVALIDATES);
    if (txHash instanceof Transaction) {
      const output = txHash.outs[vout];
      if (!output) throw new TypeError("Expected the position of an output for vout");
      return this.#addInput(txHash.getHash(false), vout, {
        sequence,
        prevOutScript: output.script,
        value: output.value,
        htlc,
      });
    }
    const hash = typeof txHash === "string" ? hexToBytes(txHash).reverse() : txHash;
    return this.#addInput(hash, vout, { sequence, prevOutScript, htlc });
  }

  #addInput(hash: Uint8Array, vout: number, details: InputDetails): number {
    if (Transaction.isCoinbaseHash(hash)) throw new Error("coinbase inputs not supported");
    const key = `${bytesToHex(hash)}:${vout}`;
    if (this.__PREV_TX_SET.has(key)) throw new Error(`Duplicate TxOut: ${key}`);

    const record: SigningRecord = details.script ? expandInput(details.script, details.witness ?? []) : {};
    if (details.value !== undefined) record.value = details.value;
    if (details.htlc) record.htlc = details.htlc;
    if (details.prevOutScript && !record.prevOutScript) {
      const { type, ...signers } = expandOutput(details.prevOutScript);
      if (!record.pubkeys && !existingSignatures(record).length) Object.assign(record, signers);
      record.prevOutScript = details.prevOutScript;
      record.prevOutType = type;
    }
    const vin = this.__TX.addInput(hash, vout, details.sequence, details.script);
    if (details.witness) this.__TX.setWitness(vin, details.witness);
    this.__INPUTS[vin] = record;
    this.__PREV_TX_SET.add(key);
    return vin;
  }

  /** To an address or an output script. Returns the index. */
  addOutput(scriptPubKey: string | Uint8Array, value: number): number {
    if (!this.#mayChangeOutputs()) throw new Error(INVALIDATES);
    const script = typeof scriptPubKey === "string" ? toOutputScript(scriptPubKey, this.network) : scriptPubKey;
    return this.__TX.addOutput(script, value);
  }

  /** Signs one input. Takes either an object with all arguments, or the index of the input followed by the others. */
  sign(
    signParams: number | TxbSignArg,
    keyPair?: InputSigner,
    redeemScript?: Uint8Array,
    hashType?: number,
    witnessValue?: number,
    witnessScript?: Uint8Array,
  ): void {
    if (typeof signParams === "number") {
      console.warn(POSITIONAL_WARNING);
      this.#sign({ vin: signParams, keyPair, redeemScript, hashType, witnessValue, witnessScript });
    } else if (typeof signParams === "object" && signParams !== null) {
      checkSignArguments(signParams, this.__INPUTS);
      this.#sign(signParams);
    } else {
      throw new TypeError("TransactionBuilder sign first arg must be TxbSignArg or number");
    }
  }

  #sign(given: Partial<TxbSignArg> & { vin: number }): void {
    const { vin, keyPair, redeemScript, witnessScript, hashType = Transaction.SIGHASH_ALL } = given;
    if (!keyPair) throw new Error("sign requires keypair");
    if (keyPair.network && keyPair.network !== this.network) throw new TypeError("Inconsistent network");
    const record = this.__INPUTS[vin];
    if (!record) throw new Error(`No input at index: ${vin}`);
    if (this.#needsOutputs(hashType)) throw new Error("Transaction needs outputs");
    if (redeemScript && record.redeemScript && !sameBytes(redeemScript, record.redeemScript))
      throw new Error("Inconsistent redeemScript");

    const ownKey = keyPair.publicKey ?? keyPair.getPublicKey!();
    if (!canSign(record)) {
      this.#recordValue(record, given.witnessValue);
      const existing = existingSignatures(record).length ? { signatures: record.signatures } : {};
      if (!canSign(record)) Object.assign(record, prepareInput(record, ownKey, redeemScript, witnessScript), existing);
      if (!canSign(record)) throw new Error(`${record.prevOutType} not supported`);
    }
    const hash = record.hasWitness
      ? this.__TX.hashForWitnessV0(vin, record.signScript!, record.value!, hashType)
      : this.__TX.hashForSignature(vin, record.signScript!, hashType);
    this.#fillSlots(record, ownKey, () => scriptSignature.encode(keyPair.sign(hash, this.__USE_LOW_R), hashType));
  }

  #recordValue(record: SigningRecord, witnessValue: number | undefined): void {
    if (witnessValue === undefined) return;
    if (record.value !== undefined && record.value !== witnessValue)
      throw new Error("Input did not match witnessValue");
    expectAmount(witnessValue, "witnessValue");
    record.value = witnessValue;
  }

  #fillSlots(record: SigningRecord, ownKey: Uint8Array, makeSignature: () => Uint8Array): void {
    const slots = record.pubkeys!.flatMap((pubkey, slot) => (sameBytes(pubkey, ownKey) ? [slot] : []));
    if (!slots.length) throw new Error("Key pair cannot sign for this input");
    for (const slot of slots) {
      if (record.signatures![slot]) throw new Error("Signature already exists");
      if (ownKey.length !== 33 && record.hasWitness)
        throw new Error("BIP143 rejects uncompressed public keys in P2WPKH or P2WSH");
      record.signatures![slot] = makeSignature();
    }
  }

  /** The finished transaction. The builder keeps its state. */
  build(): Transaction {
    return this.#build(false);
  }

  /** The transaction, even if signatures are missing. */
  buildIncomplete(): Transaction {
    return this.#build(true);
  }

  #build(allowIncomplete: boolean): Transaction {
    if (!allowIncomplete && !this.__TX.ins.length) throw new Error("Transaction has no inputs");
    if (!allowIncomplete && !this.__TX.outs.length) throw new Error("Transaction has no outputs");
    const tx = this.__TX.clone();
    this.__INPUTS.forEach((record, vin) => {
      if (!allowIncomplete && !record.prevOutType) throw new Error("Transaction is not complete");
      const spending = finishInput(record.prevOutType, record, allowIncomplete);
      if (spending) {
        tx.setInputScript(vin, spending.script);
        tx.setWitness(vin, spending.witness);
      } else if (!allowIncomplete) {
        throw new Error(record.prevOutType === types.NONSTANDARD ? "Unknown input type" : "Not enough information");
      }
    });
    if (!allowIncomplete && this.#feeRate(tx) > this.maximumFeeRate) throw new Error("Transaction has absurd fees");
    return tx;
  }

  /** Guards against mistakes. Inputs of unknown value count as 0. */
  #feeRate(tx: Transaction): number {
    const incoming = this.__INPUTS.reduce((sum, record) => sum + (record.value ?? 0), 0);
    const outgoing = tx.outs.reduce((sum, output) => sum + output.value, 0);
    return (incoming - outgoing) / tx.virtualSize();
  }

  #hashTypes(): number[] {
    return this.__INPUTS.flatMap(existingSignatures).map((signature) => signature[signature.length - 1]);
  }

  #mayChangeInputs(): boolean {
    return this.#hashTypes().every((hashType) => hashType & Transaction.SIGHASH_ANYONECANPAY);
  }

  #mayChangeOutputs(): boolean {
    // SIGHASH_SINGLE covers the output with the index of the input
    const haveAllOutputs = this.__TX.ins.length <= this.__TX.outs.length;
    return this.#hashTypes().every((hashType) => {
      const base = hashType & 0x1f;
      return base === Transaction.SIGHASH_NONE || (base === Transaction.SIGHASH_SINGLE && haveAllOutputs);
    });
  }

  #needsOutputs(hashType: number): boolean {
    if (this.__TX.outs.length) return false;
    return hashType === Transaction.SIGHASH_ALL || this.#hashTypes().some((type) => !(type & 0x02));
  }
}
