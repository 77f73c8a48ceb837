/** Single transactions, their outputs, and the payments between two accounts. */
import { hexToBytes } from "@noble/hashes/utils.js";
import { bitcoin } from "#entities/platform/chain/index";
import type { Account, UnspentOutput } from "#entities/platform/queue/index";
import type { FullTransaction } from "#entities/platform/queue/lookup";
import { askAll, type Proxies } from "#entities/platform/node/quorum";
import { withoutTags } from "../../../lib/index";
import { callBack, type Done } from "../../callbacks";
import type { PaidAmount } from "../../../sdk/index";
import type { Platform } from "../../platform";
import { PaidContent } from "./paidContent";

type Output = FullTransaction["vout"][number];

/** The format of the nodes. */
export interface NodeTransaction extends Omit<FullTransaction, "vin"> {
  coinstake?: unknown;
  vin: { txid?: string; vout?: number; coinbase?: unknown; address?: string; scriptSig?: { asm: string } }[];
}

const BLOCKS_PER_YEAR = 12 * 43_200;

const REWARDS = {
  post: "OP_WINNER_POST",
  comment: "OP_WINNER_COMMENT",
  postref: "OP_WINNER_POST_REFERRAL",
  commentref: "OP_WINNER_COMMENT_REFERRAL",
} as const;
type Reward = keyof typeof REWARDS;

/** Returns an empty list if the script can't be parsed. */
function scriptElementsOf({ scriptPubKey }: Output) {
  try {
    return bitcoin.script.decompile(hexToBytes(scriptPubKey.hex)) ?? [];
  } catch (error) {
    console.warn("[corvel] script not read:", error);
    return [];
  }
}

const pays =
  (address: string) =>
  ({ scriptPubKey }: Output): boolean =>
    Boolean(scriptPubKey.addresses?.includes(address));

function unspentOutput(transaction: NodeTransaction, address: string, output?: Output): UnspentOutput {
  const { txid, vin, vout, confirmations, coinstake } = transaction;
  const first = vout[0]?.scriptPubKey;
  const isReward = Boolean(vin[0]?.coinbase || first?.type === "nonstandard" || coinstake);
  return {
    txid,
    vout: output?.n ?? 0,
    address,
    amount: output?.value ?? 0,
    confirmations,
    scriptPubKey: output?.scriptPubKey.hex ?? "",
    ...(isReward && { coinbase: true }),
    ...(first?.addresses?.[0] === "" && { halvtx: true }),
  };
}

const sum = (payments: PaidAmount[]) => payments.reduce((total, { amount }) => total + amount, 0);

/** Returns the answer with the highest total. A list that lacks a payment could make the user pay twice. */
async function loadPayments(api: Proxies, parameters: unknown[]): Promise<PaidAmount[]> {
  const method = "getfromtotransactions";
  const answers = await askAll(api, method, parameters);
  if (!answers.length) answers.push(await api.rpc(method, parameters)); // throws the reason
  const lists = answers.filter((answer): answer is PaidAmount[] => Array.isArray(answer));
  return lists.toSorted((a, b) => sum(b) - sum(a))[0] ?? [];
}

export class Transactions {
  readonly #platform: Platform;
  /** Unspent outputs by address. */
  unspent: Record<string, UnspentOutput[]> | null = null;
  /** Loaded transactions by id. */
  storage: Record<string, NodeTransaction> = {};
  /** Called for each new block. */
  readonly clbks: Record<string, () => void> = {};
  readonly loading = {};
  readonly htls: PaidContent;

  constructor(platform: Platform) {
    this.#platform = platform;
    this.htls = new PaidContent(platform);
  }

  forget = (): void => {
    this.unspent = null;
    this.storage = {};
  };

  /** Mined and pending payments, by default of the last year. With `note`, only those that have this note. */
  getfromtotransactions = async (
    from: string,
    to: string,
    update?: boolean,
    minHeight?: number,
    note?: string,
  ): Promise<PaidAmount[]> => {
    const { app, sdk } = this.#platform;
    const height = await sdk.node.get.height();
    const since = minHeight ?? height - BLOCKS_PER_YEAR;
    const ask = () => loadPayments(app.api, [from, to, since, ...(note ? [note] : [])]);
    const { request, tempAdd } = app.hsdk.getfromtotransactions;
    const mined = new Set<string | undefined>();
    for (let forceReload = update; ; forceReload = true) {
      const paid = await request(ask, [from, to, minHeight, note], { update: forceReload });
      const pending = tempAdd([], from, to, note).filter(({ txid }) => !mined.has(txid));
      const ids = pending.flatMap(({ txid }) => txid ?? []);
      const areMined = await Promise.all(ids.map(this.#isMined));
      if (!areMined.includes(true)) return [...pending, ...paid];
      // the queue still listed a mined payment as pending, so the list may be older than the payment's block
      for (const id of ids.filter((_, i) => areMined[i])) mined.add(id);
    }
  };

  #isMined = (txid: string): Promise<boolean> =>
    this.#load(txid, false).then(
      ({ height }) => Boolean(height),
      () => false,
    );

  /** Finds out what a reward is for. The first output's script ends with one element for each of the other outputs. */
  getCoibaseType = ({ vout }: NodeTransaction, address?: string): Reward | undefined => {
    const position = address ? vout.findIndex(pays(address)) : -1;
    if (position < 0 || vout.length < 2) return undefined;
    const elements = scriptElementsOf(vout[0]);
    const element = elements[elements.length - vout.length + position];
    return (Object.keys(REWARDS) as Reward[]).find((kind) => bitcoin.opcodes[REWARDS[kind]] === element);
  };

  /** The text notes in the transaction's outputs, without HTML tags. */
  getOpreturn = ({ vout }: NodeTransaction): string => {
    const notes = vout.map((output) => {
      const [first, note] = scriptElementsOf(output);
      return first === bitcoin.opcodes.OP_RETURN && typeof note === "object" ? new TextDecoder().decode(note) : "";
    });
    return withoutTags(notes.join(""));
  };

  /** The address whose key signed the input, or an empty text. */
  addressFromScryptSig = (asm?: string): string => {
    const key = asm?.split(" ")[1];
    try {
      return key ? this.#platform.sdk.address.hvrasimple(hexToBytes(key)).address! : "";
    } catch {
      return "";
    }
  };

  /** The amount is 0 if no output pays to the address. */
  toUT = (transaction: NodeTransaction, address: string, n?: number): UnspentOutput => {
    const output = transaction.vout.filter(pays(address)).find((paid) => n === undefined || paid.n === Number(n));
    return unspentOutput({ ...transaction, confirmations: transaction.confirmations ?? 0 }, address, output);
  };

  toUTs = (transaction: NodeTransaction, address: string): UnspentOutput[] =>
    transaction.vout.filter(pays(address)).map((output) => unspentOutput(transaction, address, output));

  readonly get = {
    tx: (id: string, done?: Done<NodeTransaction>, options?: object, update = false): void =>
      callBack(this.#load(id, update, options), done),

    /** The answer of each proxy. */
    txwide: async (
      id: string,
      done?: (answers: Record<string, { data?: NodeTransaction; error?: unknown }>) => void,
    ) => {
      const changedata = (transaction: NodeTransaction) => this.#withConfirmations(transaction);
      const answers = await this.#platform.app.api.rpcwide("getrawtransaction", [id, 1], { changedata });
      done?.(answers);
      return answers;
    },

    /** Calls back with the coins of an address, including how many of them can't be spent yet. */
    balance: (
      done: (coins: number | null, balance?: ReturnType<Account["actualBalance"]> | null, error?: unknown) => void,
      address: string,
      refresh?: boolean,
    ): void => callBack(this.#balance(address, refresh), (found, error) => done(found && found.total, found, error)),

    /** Whether any of the addresses has coins that can be spent now. */
    canSpend: (addresses: string[], done: (may: boolean) => void): void =>
      done(Boolean(this.#platform.app.Actions.getCurrentAccount()?.getActualUnspents(true, addresses).length)),
  };

  async #load(id: string, update: boolean, options?: object): Promise<NodeTransaction> {
    const transaction = (await this.#platform.app.hsdk.transaction.load(id, update, options)) as NodeTransaction;
    this.storage[transaction.txid] = transaction;
    this.#updateConfirmations(transaction);
    return transaction;
  }

  /** The node counted the confirmations when it answered. The chain has grown since. */
  #updateConfirmations(transaction: NodeTransaction): void {
    const { currentBlock } = this.#platform;
    const { confirmations = 0, height } = transaction;
    if (height) transaction.confirmations = Math.max(confirmations, currentBlock - height + 1);
  }

  /** Called for each new block. */
  onNewBlock = (): void => {
    for (const transaction of Object.values(this.storage)) this.#updateConfirmations(transaction);
    for (const listener of Object.values(this.clbks)) listener();
  };

  #withConfirmations(transaction: NodeTransaction): NodeTransaction {
    const { currentBlock } = this.#platform;
    const { confirmations, height } = transaction;
    if (confirmations) return transaction;
    if (!currentBlock) return { ...transaction, confirmations: 0 };
    const age = height ? Math.max(currentBlock - height, 0) : 0;
    return { ...transaction, confirmations: age, height: height || currentBlock };
  }

  async #balance(address: string, refresh?: boolean) {
    if (!address) throw "actions_noAddress"; // guests have no address
    const account = this.#platform.app.Actions.addAccount(address);
    if (!(await account.updateUnspents(refresh ? 0 : undefined))) throw "network";
    return account.shownBalance();
  }
}
