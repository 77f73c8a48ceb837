/**
 * The chain: a height, a clock, unspent outputs, and the transactions with their records. The list of transactions is
 * all that has to be kept; everything else follows from it.
 */
import { Transaction, type KeyPair } from "#entities/platform/chain/index";
import { NodeError, rejection } from "./errors.ts";
import { hashText, type ChainRecord } from "./records.ts";
import { SocialNetwork } from "./socialNetwork.ts";
import {
  chainTransaction,
  maySpend,
  outputsOf,
  payloadOf,
  recordHash,
  signerOf,
  spentBy,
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
  /** Seconds that the chain's clock is ahead. */
  clockShift: number;
  transactions: ChainTransaction[];
}

export interface UnspentOutput extends Output {
  /** 0 while the transaction waits for a block. */
  confirmations: number;
  /** The transaction carries a payload. */
  payload: boolean;
}

const FIRST_HEIGHT = 3_000_000;
/** A greater lock is a time. */
const FIRST_LOCK_TIME = 500_000_000;

export class Chain {
  height = FIRST_HEIGHT;
  clockShift = 0;
  readonly transactions = new Map<string, ChainTransaction>();
  readonly social = new SocialNetwork();
  /** By address: what the chain writes in somebody's name is signed with them. Only the public one of who has come from outside. */
  readonly keys = new Map<string, KeyPair>();
  readonly #unspent = new Map<string, Omit<UnspentOutput, "confirmations">>();
  #waiting: ChainTransaction[] = [];

  /** Told of every block, and of every transaction that waits for one. */
  onBlock: (block: Block) => void = () => {};
  onTransaction: () => void = () => {};
  /** Told of refused transactions and of records that look wrong. */
  onWarning: (text: string) => void = () => {};

  constructor(state?: ChainState) {
    if (!state) return;
    this.height = state.height;
    this.clockShift = state.clockShift;
    for (const transaction of state.transactions) {
      this.#book(transaction, Transaction.fromHex(transaction.hex));
      if (transaction.height === null) this.#waiting.push(transaction);
      else this.social.apply(transaction);
    }
  }

  snapshot(): ChainState {
    return { height: this.height, clockShift: this.clockShift, transactions: [...this.transactions.values()] };
  }

  get time(): number {
    return Math.floor(Date.now() / 1000) + this.clockShift;
  }

  get isWaiting(): boolean {
    return this.#waiting.length > 0;
  }

  /** What the addresses may spend. Outputs that a waiting transaction spends are gone already. */
  unspent(addresses: string[]): UnspentOutput[] {
    return [...this.#unspent.values()]
      .filter((output) => addresses.includes(output.address))
      .map((output) => ({ ...output, confirmations: this.confirmations(this.transactions.get(output.txid)!) }));
  }

  confirmations = ({ height }: ChainTransaction) => (height === null ? 0 : this.height - height + 1);

  /** Takes a transaction as a node does, or refuses it with the node's code. */
  send(hex: string, record?: ChainRecord): string {
    try {
      return this.#check(hex, record);
    } catch (error) {
      if (error instanceof NodeError) this.onWarning(`transaction refused (${error.code}): ${error.message}`);
      throw error;
    }
  }

  #check(hex: string, record?: ChainRecord): string {
    const transaction = parse(hex);
    const txid = transaction.getId();
    const known = this.transactions.get(txid);
    if (known?.height === null) return txid; // sent a second time, after an answer that got lost
    if (known) throw new NodeError(rejection.alreadyMined, "transaction already in block chain");

    const spent = transaction.ins.map((input) => {
      const output = this.#unspent.get(spentBy(input));
      if (!output) throw new NodeError(rejection.missingInputs, `missing or spent: ${spentBy(input)}`);
      return output;
    });
    if (!spent.length) throw new NodeError(rejection.invalid, "no inputs");
    if (new Set(spent).size < spent.length) throw new NodeError(rejection.invalid, "an output is spent twice");
    spent.forEach((output, index) => {
      if (!maySpend(transaction, index, output))
        throw new NodeError(rejection.invalid, `input ${index} is not signed for ${output.address}`);
    });
    const fee = sum(spent) - sum(outputsOf(transaction));
    if (fee < 1) throw new NodeError(rejection.invalid, `the fee is ${fee} units, the least is 1`);

    if (!isDue(transaction, this.height)) throw new NodeError(rejection.invalid, "non-final");

    const author = spent[0].address;
    if (record) {
      checkPayload(transaction, record, this.social.authorOf(record.data.share ?? record.data.commentid));
      this.social.check(author, record, this.#waiting);
      const keys = record.kind === "userInfo" ? String(record.data.k).split(",").filter(Boolean).length : 12;
      if (keys !== 12) this.onWarning(`the profile of ${author} has ${keys} keys, not 12`);
    }
    this.#accept(transaction, author, record);
    return txid;
  }

  /** Pays from the chain's own purse. */
  pay(address: string, values: number[]): string {
    return this.#accept(chainTransaction(values.map((value) => ({ address, value }))), "");
  }

  /** Writes a record for somebody without a signature, as if it had been sent at that time. */
  publish(author: string, record: ChainRecord, time = this.time): string {
    if (hashText(record) === undefined) throw new Error(`unknown kind "${record.kind}"`);
    this.social.check(author, record, this.#waiting);
    return this.#accept(chainTransaction([], record, this.keys.get(author), time), author, record, time);
  }

  /** Forgets a transaction that waits for its block, with those that spend what it pays. */
  drop(txid: string): void {
    const dropped = new Set(this.#waiting.filter((waiting) => waiting.txid === txid).map((waiting) => waiting.txid));
    if (!dropped.size) throw new Error(`${txid} waits for no block`);
    const spends = ({ hex }: ChainTransaction) =>
      Transaction.fromHex(hex).ins.some((input) => dropped.has(spentBy(input).split(":")[0]));
    for (const waiting of this.#waiting) if (spends(waiting)) dropped.add(waiting.txid);

    this.#waiting = this.#waiting.filter((waiting) => !dropped.has(waiting.txid));
    const kept = [...this.transactions.values()].filter((transaction) => !dropped.has(transaction.txid));
    this.transactions.clear();
    this.#unspent.clear();
    for (const transaction of kept) this.#book(transaction, Transaction.fromHex(transaction.hex));
  }

  mine(): Block {
    const transactions = this.#waiting;
    this.#waiting = [];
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
    this.#book(transaction, parsed);
    this.#waiting.push(transaction);
    this.onTransaction();
    return txid;
  }

  #book(transaction: ChainTransaction, parsed: Transaction): void {
    this.transactions.set(transaction.txid, transaction);
    const signer = signerOf(parsed);
    if (signer && !this.keys.has(transaction.author)) this.keys.set(transaction.author, signer);
    for (const input of parsed.ins) this.#unspent.delete(spentBy(input));
    const payload = payloadOf(parsed) !== undefined;
    for (const output of outputsOf(parsed)) {
      if (!output.value) continue;
      this.#unspent.set(`${output.txid}:${output.vout}`, { ...output, payload });
    }
  }
}

/** A lock height doesn't count when all inputs are final. */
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
 * The transaction must carry the kind and the hash of exactly the record that came with it. A rating carries its value
 * too, behind the address of the rated content's author where the client knows it.
 */
function checkPayload(transaction: Transaction, record: ChainRecord, ratedAuthor: string): void {
  const [kind, hash, extra] = payloadOf(transaction) ?? [];
  const refuse = (reason: string) => new NodeError(rejection.invalid, reason);
  if (!kind || !hash) throw refuse("the first output is no payload");
  if (transaction.outs[0].value !== 0) throw refuse("the payload output has a value");
  const text = hashText(record);
  if (text === undefined) throw refuse(`unknown kind "${record.kind}"`);
  const carried = Buffer.from(kind).toString();
  if (carried !== record.kind) throw refuse(`the payload says "${carried}", the call "${record.kind}"`);
  const expected = Buffer.from(recordHash(text)).toString("hex");
  const found = Buffer.from(hash).toString("hex");
  if (found !== expected) throw refuse(`the payload's hash is ${found}, but ${expected} for the text ${text}`);
  const isRating = record.kind === "upvoteShare" || record.kind === "cScore";
  const rating = extra && Buffer.from(extra).toString();
  const wanted: (string | undefined)[] = isRating
    ? [ratedAuthor, ""].map((author) => `${author} ${record.data.value}`)
    : [undefined];
  if (!wanted.includes(rating)) throw refuse(`the payload ends with "${rating}", not with "${wanted[0]}"`);
}
