/** The blockchain: its height, clock, transactions and unspent outputs. Only the transactions are stored; the rest is derived. */
import { Transaction, type KeyPair } from "#entities/platform/chain/index";
import { NodeError, rejection } from "./errors.ts";
import { hashText, type ChainRecord } from "./records.ts";
import { SocialNetwork } from "./socialNetwork.ts";
import {
  chainTransaction,
  hasValidSignature,
  outputsOf,
  payloadOf,
  recordHash,
  signerOf,
  outpointOf,
  type ChainTransaction,
  type Output,
} from "./transactions.ts";

export interface Block {
  height: number;
  time: number;
  transactions: ChainTransaction[];
}

export interface ChainState {
  height: number;
  /** Seconds by which the chain's clock is ahead. */
  clockShift: number;
  transactions: ChainTransaction[];
}

export interface UnspentOutput extends Output {
  /** 0 until the transaction is mined. */
  confirmations: number;
  /** Whether the transaction carries a payload. */
  payload: boolean;
}

const FIRST_HEIGHT = 3_000_000;
/** From this value on, a transaction's lock time is a Unix time, not a height. */
const FIRST_LOCK_TIME = 500_000_000;

export class Chain {
  height = FIRST_HEIGHT;
  clockShift = 0;
  readonly transactions = new Map<string, ChainTransaction>();
  readonly social = new SocialNetwork();
  /** Keys by address, to sign records that the controls publish. For accounts created by the messenger, only the public key is known. */
  readonly keys = new Map<string, KeyPair>();
  readonly #unspent = new Map<string, Omit<UnspentOutput, "confirmations">>();
  #mempool: ChainTransaction[] = [];

  onBlock: (block: Block) => void = () => {};
  /** Called for every accepted transaction. */
  onTransaction: () => void = () => {};
  /** Called for rejected transactions and suspicious records. */
  onWarning: (text: string) => void = () => {};

  constructor(state?: ChainState) {
    if (!state) return;
    this.height = state.height;
    this.clockShift = state.clockShift;
    for (const transaction of state.transactions) {
      this.#addToIndex(transaction, Transaction.fromHex(transaction.hex));
      if (transaction.height === null) this.#mempool.push(transaction);
      else this.social.apply(transaction);
    }
  }

  snapshot(): ChainState {
    return { height: this.height, clockShift: this.clockShift, transactions: [...this.transactions.values()] };
  }

  get time(): number {
    return Math.floor(Date.now() / 1000) + this.clockShift;
  }

  get hasPending(): boolean {
    return this.#mempool.length > 0;
  }

  /** The unspent outputs of the addresses, without those that a transaction in the mempool spends. */
  unspent(addresses: string[]): UnspentOutput[] {
    return [...this.#unspent.values()]
      .filter((output) => addresses.includes(output.address))
      .map((output) => ({ ...output, confirmations: this.confirmations(this.transactions.get(output.txid)!) }));
  }

  confirmations = ({ height }: ChainTransaction) => (height === null ? 0 : this.height - height + 1);

  /** Accepts a transaction, or throws the error code with which a node would reject it. */
  send(hex: string, record?: ChainRecord): string {
    try {
      return this.#validateAndAccept(hex, record);
    } catch (error) {
      if (error instanceof NodeError) this.onWarning(`transaction refused (${error.code}): ${error.message}`);
      throw error;
    }
  }

  #validateAndAccept(hex: string, record?: ChainRecord): string {
    const transaction = parse(hex);
    const txid = transaction.getId();
    const known = this.transactions.get(txid);
    if (known?.height === null) return txid; // sent again, since the response was lost
    if (known) throw new NodeError(rejection.alreadyMined, "transaction already in block chain");

    const spent = transaction.ins.map((input) => {
      const output = this.#unspent.get(outpointOf(input));
      if (!output) throw new NodeError(rejection.missingInputs, `missing or spent: ${outpointOf(input)}`);
      return output;
    });
    if (!spent.length) throw new NodeError(rejection.invalid, "no inputs");
    if (new Set(spent).size < spent.length) throw new NodeError(rejection.invalid, "an output is spent twice");
    spent.forEach((output, index) => {
      if (!hasValidSignature(transaction, index, output))
        throw new NodeError(rejection.invalid, `input ${index} is not signed for ${output.address}`);
    });
    const fee = sum(spent) - sum(outputsOf(transaction));
    if (fee < 1) throw new NodeError(rejection.invalid, `the fee is ${fee} units, the least is 1`);

    if (!isDue(transaction, this.height)) throw new NodeError(rejection.invalid, "non-final");

    const author = spent[0].address;
    if (record) {
      checkPayload(transaction, record, this.social.authorOf(record.data.share ?? record.data.commentid));
      this.social.check(author, record, this.#mempool);
      const keys = record.kind === "userInfo" ? String(record.data.k).split(",").filter(Boolean).length : 12;
      if (keys !== 12) this.onWarning(`the profile of ${author} has ${keys} keys, not 12`);
    }
    this.#accept(transaction, author, record);
    return txid;
  }

  /** Creates coins for the address. */
  pay(address: string, values: number[]): string {
    return this.#accept(chainTransaction(values.map((value) => ({ address, value }))), "");
  }

  /** Publishes a record in an account's name, as if it had been sent at that time. */
  publish(author: string, record: ChainRecord, time = this.time): string {
    if (hashText(record) === undefined) throw new Error(`unknown kind "${record.kind}"`);
    this.social.check(author, record, this.#mempool);
    return this.#accept(chainTransaction([], record, this.keys.get(author), time), author, record, time);
  }

  /** Removes a transaction from the mempool, together with those that spend its outputs. */
  drop(txid: string): void {
    const dropped = new Set(this.#mempool.filter((waiting) => waiting.txid === txid).map((waiting) => waiting.txid));
    if (!dropped.size) throw new Error(`${txid} waits for no block`);
    const spends = ({ hex }: ChainTransaction) =>
      Transaction.fromHex(hex).ins.some((input) => dropped.has(outpointOf(input).split(":")[0]));
    for (const waiting of this.#mempool) if (spends(waiting)) dropped.add(waiting.txid);

    this.#mempool = this.#mempool.filter((waiting) => !dropped.has(waiting.txid));
    const remaining = [...this.transactions.values()].filter((transaction) => !dropped.has(transaction.txid));
    this.transactions.clear();
    this.#unspent.clear();
    for (const transaction of remaining) this.#addToIndex(transaction, Transaction.fromHex(transaction.hex));
  }

  mine(): Block {
    const transactions = this.#mempool;
    this.#mempool = [];
    this.height++;
    for (const transaction of transactions) {
      transaction.height = this.height;
      this.social.apply(transaction);
    }
    const block = { height: this.height, time: this.time, transactions };
    this.onBlock(block);
    return block;
  }

  #accept(parsed: Transaction, author: string, record?: ChainRecord, time = this.time): string {
    const txid = parsed.getId();
    const transaction: ChainTransaction = { txid, hex: parsed.toHex(), author, time, height: null, record };
    this.#addToIndex(transaction, parsed);
    this.#mempool.push(transaction);
    this.onTransaction();
    return txid;
  }

  #addToIndex(transaction: ChainTransaction, parsed: Transaction): void {
    this.transactions.set(transaction.txid, transaction);
    const signer = signerOf(parsed);
    if (signer && !this.keys.has(transaction.author)) this.keys.set(transaction.author, signer);
    for (const input of parsed.ins) this.#unspent.delete(outpointOf(input));
    const payload = payloadOf(parsed) !== undefined;
    for (const output of outputsOf(parsed)) {
      if (!output.value) continue;
      this.#unspent.set(`${output.txid}:${output.vout}`, { ...output, payload });
    }
  }
}

/** The lock time is ignored when all inputs have the highest sequence number. */
const isDue = ({ locktime, ins }: Transaction, height: number) =>
  locktime <= height ||
  locktime >= FIRST_LOCK_TIME ||
  ins.every(({ sequence }) => sequence === Transaction.DEFAULT_SEQUENCE);

const sum = (outputs: { value: number }[]) => outputs.reduce((total, output) => total + output.value, 0);

function parse(hex: string): Transaction {
  try {
    return Transaction.fromHex(hex);
  } catch (error) {
    throw new NodeError(rejection.invalid, `TX decode failed: ${(error as Error).message}`);
  }
}

/**
 * Throws unless the transaction's payload has the kind and hash of the record. The payload of a rating also has the value,
 * preceded by the address of the rated content's author if the client knows it.
 */
function checkPayload(transaction: Transaction, record: ChainRecord, ratedAuthor: string): void {
  const [kind, hash, extra] = payloadOf(transaction) ?? [];
  const refuse = (reason: string) => new NodeError(rejection.invalid, reason);
  if (!kind || !hash) throw refuse("the first output is no payload");
  if (transaction.outs[0].value !== 0) throw refuse("the payload output has a value");
  const text = hashText(record);
  if (text === undefined) throw refuse(`unknown kind "${record.kind}"`);
  const payloadKind = Buffer.from(kind).toString();
  if (payloadKind !== record.kind) throw refuse(`the payload says "${payloadKind}", the call "${record.kind}"`);
  const expected = Buffer.from(recordHash(text)).toString("hex");
  const found = Buffer.from(hash).toString("hex");
  if (found !== expected) throw refuse(`the payload's hash is ${found}, but ${expected} for the text ${text}`);
  const isRating = record.kind === "upvoteShare" || record.kind === "cScore";
  const rating = extra && Buffer.from(extra).toString();
  const expectedRatings: (string | undefined)[] = isRating
    ? [ratedAuthor, ""].map((author) => `${author} ${record.data.value}`)
    : [undefined];
  if (!expectedRatings.includes(rating))
    throw refuse(`the payload ends with "${rating}", not with "${expectedRatings[0]}"`);
}
