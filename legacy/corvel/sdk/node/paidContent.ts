/**
 * Coins that are locked for a post's author. The payer hands over the secret that opens them, or takes them back once the lock is
 * over. Only the payer can derive the secret again.
 */
import { bytesToHex, hexToBytes } from "@noble/hashes/utils.js";
import {
  bitcoin,
  type HtlcRecord,
  type KeyPair,
  type Payment,
  type TransactionBuilder,
} from "#entities/platform/chain/index";
import { agreedHeight } from "#entities/platform/node/blockHeight";
import { sumUnits, toUnits, UNITS_PER_COIN } from "#entities/platform/queue/coins";
import type { Account, UnspentOutput } from "#entities/platform/queue/index";
import { keyOf, type FullTransaction } from "#entities/platform/queue/lookup";
import { ActionOptions } from "#entities/platform/queue/options";
import { MAX_FEE, MAX_FEE_RATE } from "#entities/platform/queue/payment";
import { secretFor } from "../../../lib/multisha";
import type { Platform } from "../../platform";

/** An amount in coins: of the locked output, whose key is "htlc", or for an address. */
interface DummyOutput {
  key?: string;
  address?: string;
  amount: number;
}

type Input = Pick<UnspentOutput, "txid" | "vout">;
type LockedOutput = FullTransaction["vout"][number] & { txid: string };

interface HashLockDetails {
  address: string;
  time: number;
  payment: Payment;
  htlc: HtlcRecord;
  /** Blocks until the payer can take the coins back. */
  tdif: number;
}

interface Draft {
  inputs: (UnspentOutput & { htlc?: HtlcRecord })[];
  /** To addresses or output scripts, in coins. */
  payments: { to: string | Uint8Array; amount: number }[];
  /** The address that gets whatever remains. */
  rest: string;
  /** Coins; it follows from the size where none is given. */
  fee?: number;
  /** The height before which the transaction isn't taken. */
  lock?: number;
  sign(builder: TransactionBuilder, input: UnspentOutput, position: number): void;
}

const LOCK_BLOCKS = 200;
/** A lock of another length makes an output that nobody can spend. */
const LOCKS = { least: 0x8000, most: 0x7fffff };
/** With the greatest sequence no lock would count. */
const WITH_LOCK = 0xfffffffe;
const DUST = toUnits(ActionOptions.dustValue);
const TOO_LITTLE = "actions_totalAmountSmaller_amount_fee";

/** As the queue has them, with their true amounts. One that a waiting action spends is refused. */
async function outputsOf(account: Account, inputs: Input[]): Promise<UnspentOutput[]> {
  if (!(await account.updateUnspents(0))) throw "network";
  const wanted = new Set(inputs.map(keyOf));
  const chosen = await account.choose(() => {
    const found = account.getActualUnspents(true).filter((output) => wanted.has(keyOf(output)));
    if (!found.length || found.length < wanted.size) throw "actions_noinputs_wait";
    return { inputs: found };
  });
  return chosen.inputs;
}

export class PaidContent {
  readonly #platform: Platform;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  #keys(): { keyPair: KeyPair; address: string } {
    const { app, sdk } = this.#platform;
    const keyPair = app.user.keys?.();
    if (!keyPair) throw "privatekey";
    return { keyPair, address: sdk.address.hvrasimple(keyPair.publicKey).address! };
  }

  /** Gives a signed transaction for the caller to send, or a code alone. */
  plcreate = (
    postId: string,
    amount: number,
    inputs: Input[],
    outputs: DummyOutput[],
    done: (result: unknown, details?: HashLockDetails) => void,
  ): void =>
    void this.#payAuthor(postId, amount, inputs, outputs).then(
      ({ txb, details }) => done(txb, details),
      (code: unknown) => done(code),
    );

  async #payAuthor(postId: string, amount: number, inputs: Input[], outputs: DummyOutput[]) {
    const { app } = this.#platform;
    await app.hsdk.share.load(postId);
    const address = app.hsdk.share.get(postId)?.address;
    if (!address || (await app.Actions.verifiedTransactions.author(postId)) !== address) throw "item";
    const height = await agreedHeight(app.api); // one far ahead would lock the coins for years
    if (!height) throw "htlclock";
    const time = height + LOCK_BLOCKS;
    const { txb, payment } = await this.create(inputs, outputs, postId, address, amount, time);
    const tdif = time - this.#platform.currentBlock;
    return { txb, details: { address, time, payment, htlc: payment.htlc!, tdif } };
  }

  /** The locked amount is that of the output "htlc". What the outputs leave over comes back, but for the fee. */
  create = async (
    inputs: Input[],
    outputs: DummyOutput[],
    postId: string,
    reciever: string,
    _amount: number,
    lock: number,
  ): Promise<{ txb: TransactionBuilder; payment: Payment; secret: string }> => {
    const { keyPair, address: sender } = this.#keys();
    const locked = outputs.find(({ key }) => key === "htlc");
    if (!locked) throw "htlcout";
    const { currentBlock } = this.#platform;
    if (!currentBlock || lock <= currentBlock || lock < LOCKS.least || lock > LOCKS.most) throw "htlclock";

    const secret = secretFor(bytesToHex(keyPair.privateKey!), postId);
    const payment = bitcoin.payments.htlc({ htlc: { secret, lock, reciever, sender } });
    // The library begins an HTLC with OP_DUP. That leaves an empty item before the payer's key, so the payer could never take
    // the coins back. OP_IFDUP leaves none; all other bytes stay, and by them the output is known.
    payment.output![0] = bitcoin.opcodes.OP_IFDUP;
    const others = outputs.flatMap((output) =>
      output.address && output !== locked ? { to: output.address, amount: output.amount } : [],
    );
    const account = this.#platform.app.Actions.addAccount(sender);
    const txb = await this.#build({
      inputs: await outputsOf(account, inputs),
      payments: [{ to: payment.output!, amount: locked.amount }, ...others],
      rest: sender,
      sign: (builder, input, position) => account.signInput(builder, input, position),
    });
    return { txb, payment, secret };
  };

  /** Takes locked coins: the author with the secret, the payer without it. */
  withdrawal = (outputs: LockedOutput[], address: string, fee = 0, htlc: Partial<HtlcRecord> = {}): void =>
    void this.#withdraw(outputs, address, fee, htlc).catch((failure) => this.#platform.errorHandler(failure));

  async #withdraw(outputs: LockedOutput[], rest: string, fee: number, { secret }: Partial<HtlcRecord>): Promise<void> {
    const { keyPair, address } = this.#keys();
    const ways = await Promise.all(outputs.map((output) => this.#wayToSpend(output, address, secret)));
    const txb = await this.#build({
      inputs: ways.map(({ input }) => input),
      payments: [],
      rest,
      fee,
      lock: Math.max(...ways.map(({ lock }) => lock)),
      sign: (builder, _input, vin) => builder.sign({ prevOutScriptType: "htlc", vin, keyPair }),
    });
    await this.#platform.app.api.rpc("sendrawtransaction", [txb.build().toHex()]);
  }

  /** The output itself tells whose it is, and from when on. */
  async #wayToSpend({ txid, n, value, scriptPubKey }: LockedOutput, address: string, secret?: string) {
    const { verifiedTransactions } = this.#platform.app.Actions;
    const input = await verifiedTransactions.verifyOutput({
      txid,
      vout: n,
      address: "",
      amount: value,
      scriptPubKey: scriptPubKey.hex,
    });
    const { htlc } = bitcoin.payments.htlc({ output: hexToBytes(scriptPubKey.hex) });
    if (!input || !htlc) throw "actions_noinputs";
    const isOpen = secret && bytesToHex(bitcoin.crypto.sha256(secret)) === htlc.secrethash;
    if (isOpen && htlc.reciever === address) return { input: { ...input, htlc: { ...htlc, secret } }, lock: 0 };
    if (htlc.sender === address) return { input, lock: htlc.lock };
    throw "actions_noinputs_on_address";
  }

  async #build({ inputs, payments, rest, fee = 0, lock = 0, sign }: Draft): Promise<TransactionBuilder> {
    const { app, timeDifference = 0 } = this.#platform;
    const free = sumUnits(inputs) - sumUnits(payments);
    const signed = (cost: number): TransactionBuilder => {
      const change = free - cost;
      if (!(change >= 0) || (change <= DUST && !payments.length)) throw TOO_LITTLE;
      const builder = new bitcoin.TransactionBuilder();
      builder.addNTime(timeDifference);
      builder.setLockTime(lock);
      for (const { txid, vout, scriptPubKey, htlc } of inputs)
        builder.addInput(txid, vout, lock ? WITH_LOCK : null, hexToBytes(scriptPubKey), htlc);
      for (const { to, amount } of payments) builder.addOutput(to, toUnits(amount));
      if (change > DUST) builder.addOutput(rest, change);
      inputs.forEach((input, position) => sign(builder, input, position));
      return builder;
    };
    const highest = toUnits(MAX_FEE);
    if (fee) {
      if (!(toUnits(fee) >= 1 && toUnits(fee) <= highest)) throw "actions_feeChanged";
      return signed(toUnits(fee));
    }
    const rate = Math.min(await app.Actions.estimateFee(), MAX_FEE_RATE);
    const size = signed(0).build().virtualSize();
    return signed(Math.min(Math.ceil(size * rate * UNITS_PER_COIN), highest));
  }
}
