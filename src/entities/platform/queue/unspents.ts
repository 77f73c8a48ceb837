/** The unspent outputs (UTXOs) of one signing address: loading, what may be spent now, the balance, and signing. */
import { bitcoin, type KeyPair, type TransactionBuilder } from "#entities/platform/chain/index";
import { askAll } from "#entities/platform/node/quorum";
import type { Action } from "./action";
import { sumUnits, toCoins, toUnits } from "./coins";
import { runExclusive } from "./tabLocks";
import { outpointOf } from "./lookup";
import type { Output } from "./options";
import { page } from "./page";
import { spentBy } from "./verifiedTransactions";
import type { Actions } from "./queue";
import { checkUnspentReadyBlockChain } from "./readiness";
import { isWithin, SECOND, type Time } from "./times";
import { loadAgreedOutputs } from "./agreedOutputs";

/** As the node lists it. */
export interface UnspentOutput {
  txid: string;
  vout: number;
  address: string;
  /** Coins. */
  amount: number;
  confirmations?: number;
  coinbase?: unknown;
  coinstake?: unknown;
  /** The transaction that made the output carries a record. */
  halvtx?: boolean;
  scriptPubKey: string;
  type?: string;
  height?: number;
  /**
   * Whether the nodes agree on it: "found" when two list it, "likely" when other evidence supports the only one that
   * does. Absent when a single node replied. The name is stored; it has nothing to do with SegWit witnesses.
   */
  witness?: "found" | "likely" | "missing";
}

/** A request for free coins that a proxy's faucet has accepted. */
export interface PendingCoinRequest {
  transaction: null;
  id: unknown;
  until: Time;
  proxy: string;
}

export interface UnspentState {
  value: UnspentOutput[];
  /** When the nodes last listed them. */
  updated: Time;
  height: number;
  willChange: PendingCoinRequest | null;
  /** How many empty lists in a row were ignored. */
  buganswer?: number;
}

const MAX_IGNORED_LISTS = 50;
/** Transactions fetched at a time, so that an account with many small outputs does not flood a node. */
const BATCH_SIZE = 50;

export abstract class Unspents {
  readonly address: string;
  readonly parent: Actions;
  unspents: UnspentState = { value: [], updated: null, height: 0, willChange: null };
  keyPair: KeyPair | null = null;
  /** A large change output has been split once. */
  wasdvii = false;
  #loading?: Promise<UnspentOutput[] | undefined>;
  /** The account's change outputs in the mempool, from any device, each with the inputs of its transaction. */
  #mempoolChange: (UnspentOutput & { from: string[] })[] = [];
  #lastLock: Promise<unknown> = Promise.resolve();

  abstract readonly actions: { value: Action[] };
  abstract getActionById(id?: string): Action | undefined;
  abstract trigger(action?: Action): void;

  constructor(address: string, parent: Actions) {
    this.address = address;
    this.parent = parent;
  }

  /** Actions whose inputs are reserved. */
  protected get pending(): Action[] {
    return this.actions.value.filter(({ txid, isCurrent }) => txid && isCurrent);
  }

  get isSignedIn(): boolean {
    return this.parent.app.user.address.value === this.address;
  }

  isCurrentNetwork(): boolean {
    return this.address.startsWith(page.testhalvora ? "T" : "P");
  }

  allAddresses(): string[] {
    return [...this.parent.app.platform.sdk.addresses.storage.addresses, this.address];
  }

  // ---- loading ----

  /** Undefined when no node replies. */
  async loadUnspents(): Promise<UnspentOutput[] | undefined> {
    if (!this.isCurrentNetwork()) throw "otherNetwork";
    this.#loading ??= this.#load().finally(() => (this.#loading = undefined));
    return this.#loading;
  }

  /** The known outputs while they are younger than `time` seconds. */
  async updateUnspents(time = 600): Promise<UnspentOutput[] | undefined> {
    if (!this.#loading && isWithin(this.unspents.updated, time * SECOND)) return this.unspents.value;
    return this.loadUnspents();
  }

  async #load(): Promise<UnspentOutput[] | undefined> {
    const addresses = this.isSignedIn ? this.allAddresses().toReversed() : [this.address];
    const answer = await loadAgreedOutputs(this, addresses).catch((error: unknown) => {
      console.error("[action] outputs not loaded:", error);
      return undefined;
    });
    if (!answer) return undefined;
    // right after the start the wallet addresses are still loading
    if (this.isSignedIn && this.allAddresses().length > addresses.length) return this.#load();
    const state = this.unspents;
    const { outputs, isSingleSource } = answer;
    // a single node may be wrong about an empty list: it is ignored if it lacks several outputs that no action spends.
    // Outputs with a `witness` don't count here, since `loadAgreedOutputs` has decided on them
    const unexplained = outputs.length ? [] : this.getActualUnspents().filter(({ witness }) => !witness);
    if (isSingleSource && unexplained.length > 2 && (state.buganswer ?? 0) < MAX_IGNORED_LISTS) {
      state.buganswer = (state.buganswer ?? 0) + 1;
      return state.value;
    }
    delete state.buganswer;
    state.value = outputs;
    state.updated = new Date();
    state.height = this.parent.app.platform.currentBlock ?? 0;
    this.completeListedActions();
    if (this.isSignedIn)
      this.#findMempoolChange().catch((error: unknown) => console.warn("[action] change not found:", error));
    return state.value;
  }

  /** The usual list of outputs leaves out the mempool. Change there counts only if all nodes list it. */
  async #findMempoolChange(): Promise<void> {
    const { api, verifiedTransactions } = this.parent;
    const answers = await askAll(api, "txunspent", [[this.address], 0, 0], this.address);
    const [first = [], ...others] = answers.map((answer) => (Array.isArray(answer) ? (answer as UnspentOutput[]) : []));
    const common = first.filter((output) =>
      others.every((list) => list.some((other) => outpointOf(other) === outpointOf(output))),
    );
    const check = async (listed: UnspentOutput) => {
      if (!(await verifiedTransactions.isSignedBy(listed.txid, this.address))) return [];
      const output = await verifiedTransactions.verifyOutput(listed);
      const from = spentBy(await verifiedTransactions.transaction(listed.txid)).map(outpointOf);
      return output ? { ...output, from } : [];
    };
    const found = (await Promise.all(common.slice(0, BATCH_SIZE).map(check))).flat();
    if (!found.length && !this.#mempoolChange.length) return;
    this.#mempoolChange = found;
    const isSpent = ({ txid }: Action) => found.some(({ from }) => from.some((key) => key.startsWith(`${txid}:`)));
    for (const action of this.actions.value.filter(isSpent)) action.expectNoChange();
    this.trigger();
  }

  /** Completes actions whose outputs are listed, except payments and those whose outputs only one node lists. */
  completeListedActions(): void {
    const listed = this.unspents.value.filter(({ witness }) => witness !== "missing");
    for (const action of this.actions.value.filter(({ isPending }) => isPending)) {
      const own = listed.filter(({ txid }) => txid === action.txid);
      if (!own.length) continue;
      action.expectNoChange();
      const payment = this.getActionById(action.settings.takesBack);
      if (payment?.stage === "refunding") payment.markReplaced();
      if (!action.spendsCoins && own.some(({ witness }) => witness !== "likely")) action.setCompleted();
    }
    this.trigger();
  }

  addConfirmations(count: number): void {
    for (const output of this.unspents.value) output.confirmations = (output.confirmations ?? 0) + count;
  }

  // ---- what may be spent ----

  /** Outputs that no pending action spends. With the readiness true, only those with enough confirmations. */
  getActualUnspents(readiness?: boolean | "withUnconfirmed", addresses?: string | string[]): UnspentOutput[] {
    const reserved = new Set(this.pending.flatMap(({ inputs }) => inputs.map(outpointOf)));
    const onlyReady = readiness === true;
    return this.unspents.value.filter(
      (output) =>
        (!addresses || [addresses].flat().includes(output.address)) &&
        (!onlyReady || checkUnspentReadyBlockChain(output)) &&
        !reserved.has(outpointOf(output)),
    );
  }

  /** Calls `choice` again while the list of outputs turns out to be wrong about a chosen one. */
  async chooseVerified<T extends { inputs: UnspentOutput[] }>(choice: () => T): Promise<T> {
    const chosen = choice();
    return (await this.#verifyOutputs(chosen.inputs)) ? chosen : this.chooseVerified(choice);
  }

  /** Compares listed outputs with the transactions that created them, and corrects the list. True if it was right. */
  async #verifyOutputs(outputs: UnspentOutput[]): Promise<boolean> {
    const verified: (UnspentOutput | undefined)[] = [];
    for (let start = 0; start < outputs.length; start += BATCH_SIZE) {
      const group = outputs.slice(start, start + BATCH_SIZE);
      verified.push(
        ...(await Promise.all(group.map((output) => this.parent.verifiedTransactions.verifyOutput(output)))),
      );
    }
    const wrong = new Map(
      outputs.flatMap((output, i) => (output === verified[i] ? [] : [[outpointOf(output), verified[i]]])),
    );
    this.unspents.value = this.unspents.value.flatMap((output) => {
      const key = outpointOf(output);
      return wrong.has(key) ? (wrong.get(key) ?? []) : output;
    });
    return !wrong.size;
  }

  /** Runs one task at a time across all tabs, so that no two choose the same outputs. */
  lockOutputs<T>(task: () => Promise<T>): Promise<T> {
    const lock = this.#lastLock.then(() =>
      runExclusive(`chain outputs of ${this.address}`, () => {
        this.parent.readOtherTabs();
        return task();
      }),
    );
    this.#lastLock = lock.catch(() => {});
    return lock;
  }

  /** The balance that the user sees. It leaves out the outputs that one node alone lists. */
  shownBalance(addresses: string[] = [this.address]): ReturnType<Unspents["actualBalance"]> {
    return this.actualBalance(addresses, ({ witness }) => witness !== "missing");
  }

  /** Actions whose change is expected. A replaced one counts too if its inputs are spent, but not by the newer one. */
  get #unconfirmed(): Action[] {
    const underWay = this.actions.value.filter(({ stage, txid, isCurrent }) => stage === "sent" || (txid && isCurrent));
    return underWay.filter(({ settings, inputs }, i) => {
      if (!settings.isOutdated) return true;
      const newer = underWay.slice(i + 1).flatMap(({ inputs }) => inputs);
      const unspentOrReused = new Set([...this.unspents.value, ...newer].map(outpointOf));
      return !inputs.some((input) => unspentOrReused.has(outpointOf(input)));
    });
  }

  /**
   * The change that counts though no node lists it yet. The nodes stop listing the inputs of a transaction at once, and
   * list its change only once it is in a block.
   */
  #findUnlistedChange(): Output[] {
    const listed = new Set(this.unspents.value.map(({ txid }) => txid));
    const isListed = (action?: Action) => listed.has(action?.txid ?? "");
    const unconfirmed = this.#unconfirmed;
    // of a payment and its refund only one is mined: the refund counts, unless the payment's change is listed
    const counts = (action: Action) =>
      action.stage !== "refunding" && !isListed(action) && !isListed(this.getActionById(action.settings.takesBack));
    const fromHere = unconfirmed.filter(counts).flatMap(({ outputs }) => outputs);
    // another device's change is left out while the inputs of its transaction still count: they are listed, or an action
    // of this device spends them
    const counted = new Set([...this.unspents.value, ...unconfirmed.flatMap(({ inputs }) => inputs)].map(outpointOf));
    const fromElsewhere = this.#mempoolChange.filter(
      ({ txid, from }) => !listed.has(txid) && !from.some((key) => counted.has(key)),
    );
    return [...fromHere, ...fromElsewhere];
  }

  /** In coins. `tempbalance` is the part that can't be spent yet. */
  actualBalance(
    addresses: string[] = [this.address],
    counts: (output: UnspentOutput) => boolean = () => true,
  ): { total: number; actual: number; tempbalance: number } {
    const change = this.#findUnlistedChange().filter(({ address }) => addresses.includes(address));
    const usable = this.getActualUnspents("withUnconfirmed", addresses).filter(counts);
    const unready = usable.filter((output) => !checkUnspentReadyBlockChain(output));
    const total = toCoins(sumUnits(usable) + sumUnits(change));
    return { total, actual: total, tempbalance: toCoins(sumUnits(change) + sumUnits(unready)) };
  }

  // ---- signing ----

  setKeys(keyPair: KeyPair): void {
    this.keyPair = keyPair;
  }

  #keyFor(address: string): KeyPair | null {
    const { user } = this.parent.app;
    return (address === user.address.value && user.keys?.()) || this.keyPair;
  }

  signInput(builder: TransactionBuilder, { address, type, amount }: UnspentOutput, vin: number): void {
    const isKeyHash = /^[PT]/.test(address);
    if (isKeyHash || type === "htlc") {
      const keyPair = this.#keyFor(address);
      if (!keyPair) throw isKeyHash ? "unableSign:1" : "unableSign:2";
      builder.sign({ prevOutScriptType: isKeyHash ? "p2pkh" : "htlc", vin, keyPair });
      return;
    }
    if (/^[ZY]/.test(address)) this.#signDerived(builder, address, vin, toUnits(amount));
  }

  /** The wallet's further addresses: a SegWit output inside P2SH, with a key that is derived from the user's. */
  #signDerived(builder: TransactionBuilder, address: string, vin: number, witnessValue: number): void {
    const { app } = this.parent;
    if (!this.isSignedIn || !app.user.keys) throw "unableSign:3";
    const position = app.platform.sdk.addresses.storage.addresses.indexOf(address);
    if (position < 0) throw "unableSign:4";
    const { bip32, ECPair, payments } = bitcoin;
    const node = bip32.fromSeed(app.user.keys().privateKey!).derivePath(`m/44'/0'/0'/${position}'`);
    const keyPair = ECPair.fromPrivateKey(node.privateKey!);
    const redeemScript = payments.p2wpkh({ pubkey: keyPair.publicKey }).output!;
    try {
      builder.sign({ prevOutScriptType: "p2sh-p2wpkh", vin, keyPair, redeemScript, witnessValue });
    } catch {
      throw "unableSign:5";
    }
  }
}
