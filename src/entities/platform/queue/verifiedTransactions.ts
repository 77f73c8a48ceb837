/**
 * Loads transactions and checks who has signed them. Any single node will do, since a transaction's id is its hash.
 *
 * The queue compares each output with its transaction before it spends it. A signature doesn't cover the amounts of the
 * inputs, and what they hold beyond the outputs is the fee: a node that lists too low an amount would make the account
 * overpay.
 */
import { bytesToHex, utf8ToBytes } from "@noble/hashes/utils.js";
import { askAny, type Proxies } from "#entities/platform/node/quorum";
import { asRecord } from "#entities/platform/nodeFields";
import { bitcoin, type Transaction } from "#entities/platform/chain/index";
import { isP2wpkh } from "#entities/platform/chain/scriptTemplates";
import type { TransactionInput } from "#entities/platform/chain/transaction";
import { toCoins } from "./coins";
import type { UnspentOutput } from "./unspents";

/** Compressed or not. */
const KEY_LENGTHS = [33, 65];

/** The address of the key in a pay-to-public-key-hash input, or nothing. */
function signerOf({ script }: { script: Uint8Array }): string {
  const [, key, ...others] = bitcoin.script.decompile(script) ?? [];
  const isKey = typeof key === "object" && KEY_LENGTHS.includes(key.length) && !others.length;
  return isKey ? bitcoin.payments.p2pkh({ hash: bitcoin.crypto.hash160(key) }).address! : "";
}

/** Empty for an output without an address, such as a record. */
function addressOf(script: Uint8Array): string {
  try {
    return bitcoin.address.fromOutputScript(script);
  } catch {
    return "";
  }
}

/** The owner's account address. A witness output is held by the same key. */
function ownerOf(script: Uint8Array): string {
  return isP2wpkh(script) ? bitcoin.payments.p2pkh({ hash: script.slice(2) }).address! : addressOf(script);
}

/** The outputs that a transaction spends. */
export const spentBy = ({ ins }: Pick<Transaction, "ins">) =>
  ins.map(({ hash, index }) => ({ txid: bytesToHex(hash.toReversed()), vout: index }));

/** Whether a script of the transaction pushes these bytes. The payload has the record's kind and the hash of its text. */
function hasPush({ outs }: Transaction, bytes: Uint8Array): boolean {
  const parts = outs.flatMap(({ script }) => bitcoin.script.decompile(script) ?? []);
  return parts.some((part) => typeof part === "object" && bytesToHex(part) === bytesToHex(bytes));
}
export const isOfKind = (transaction: Transaction, kind: string): boolean => hasPush(transaction, utf8ToBytes(kind));
export const carries = (transaction: Transaction, text: string): boolean =>
  hasPush(transaction, bitcoin.crypto.hash256(utf8ToBytes(text)));

export class VerifiedTransactions {
  readonly api: Proxies;
  /** By id. A transaction never changes, so each is fetched once. */
  readonly #transactions = new Map<string, Promise<Transaction>>();

  constructor(api: Proxies) {
    this.api = api;
  }

  /** The output with its true amount. Undefined when its transaction has no such output. */
  async verifyOutput(listed: UnspentOutput): Promise<UnspentOutput | undefined> {
    const output = (await this.transaction(listed.txid)).outs[listed.vout];
    if (!output || bytesToHex(output.script) !== listed.scriptPubKey) return undefined;
    const amount = toCoins(output.value);
    return listed.amount === amount ? listed : { ...listed, amount };
  }

  /** The first version of a listed output that exists, with its true amount. */
  async findVerified(versions: UnspentOutput[]): Promise<UnspentOutput | undefined> {
    return (await Promise.all(versions.map((output) => this.verifyOutput(output)))).find(Boolean);
  }

  /** The transaction with that id. It may not be mined. */
  transaction(txid: string): Promise<Transaction> {
    const known = this.#transactions.get(txid);
    if (known) return known;
    const request = this.#fetch(txid);
    this.#transactions.set(txid, request);
    request.catch(() => this.#transactions.delete(txid));
    return request;
  }

  /** The addresses and amounts of the transaction's outputs. */
  async payments(txid: string): Promise<{ to: string; units: number }[]> {
    const { outs } = await this.transaction(txid);
    return outs.map(({ script, value }) => ({ to: addressOf(script), units: value }));
  }

  /** The addresses whose keys have signed the transaction. Throws when no node has it. */
  async signers(txid: string): Promise<string[]> {
    const { ins } = await this.transaction(txid);
    return Promise.all(ins.map((input) => this.#signer(input)));
  }

  /** From the input's key, else from the output that it spends; not from witness data, which the id doesn't cover. */
  async #signer(input: TransactionInput): Promise<string> {
    const [spent] = spentBy({ ins: [input] });
    return signerOf(input) || ownerOf((await this.transaction(spent.txid)).outs[spent.vout].script);
  }

  /** Whether an input of the transaction has a valid signature of the address. */
  async isSignedBy(txid: string, address: string): Promise<boolean> {
    const { ECPair, payments, script } = bitcoin;
    const transaction = await this.transaction(txid);
    return transaction.ins.some((input, index) => {
      if (signerOf(input) !== address) return false;
      const [signed, key] = script.decompile(input.script) as Uint8Array[];
      const { signature, hashType } = script.signature.decode(signed);
      const hash = transaction.hashForSignature(index, payments.p2pkh({ address }).output!, hashType);
      return ECPair.fromPublicKey(key).verify(hash, signature);
    });
  }

  /** Whether the transaction carries the hash of the text, and is signed by the address. */
  async isWrittenBy(txid: string, address: string, text: string): Promise<boolean> {
    return carries(await this.transaction(txid), text) && this.isSignedBy(txid, address);
  }

  /** The author of the post or comment with that id: who owned the first input. */
  async author(txid: string): Promise<string> {
    return this.#signer((await this.transaction(txid)).ins[0]);
  }

  /** One node is enough, since the hash of the transaction has to be its id. */
  #fetch(txid: string): Promise<Transaction> {
    return askAny(this.api, "getrawtransaction", [txid, 0], (answer) => {
      const transaction = bitcoin.Transaction.fromHex(
        String(typeof answer === "string" ? answer : asRecord(answer).hex),
      );
      if (transaction.getId() !== txid) throw "actions_inputs_not_updated";
      return transaction;
    });
  }
}
