/**
 * Pays the author of a post with a hash time-locked contract (HTLC). The author gets the coins with a secret that the payer hands
 * over. After the lock time, the payer can take the coins back. Only the payer can derive the secret again.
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
import { outpointOf, type FullTransaction } from "#entities/platform/queue/lookup";
import { ActionOptions } from "#entities/platform/queue/options";
import { MAX_FEE, MAX_FEE_RATE } from "#entities/platform/queue/payment";
import { secretFor } from "../../../lib/multisha";
import type { Platform } from "../../platform";

/** An output for an address, or the locked output, whose key is "htlc". The amount is in coins. */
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
  /** `to` is an address or an output script. Amounts are in coins. */
  payments: { to: string | Uint8Array; amount: number }[];
  /** The address for the change. */
  changeAddress: string;
  /** In coins. By default it is calculated from the transaction's size. */
  fee?: number;
  /** The transaction can't be mined before this height. */
  lock?: number;
  sign(builder: TransactionBuilder, input: UnspentOutput, position: number): void;
}

const LOCK_BLOCKS = 200;
/** The heights whose encoding the contract's script supports. With any other, the coins would be lost. */
const MIN_LOCK_HEIGHT = 0x8000;
const MAX_LOCK_HEIGHT = 0x7fffff;
/** The highest sequence number would switch off the lock time. */
const SEQUENCE_WITH_LOCK = 0xfffffffe;
const DUST = toUnits(ActionOptions.dustValue);
const AMOUNT_TOO_SMALL = "actions_totalAmountSmaller_amount_fee";

/** Looks up the inputs in the queue, with their verified amounts. Throws if a pending action spends one of them. */
async function findUnspentOutputs(account: Account, inputs: Input[]): Promise<UnspentOutput[]> {
  if (!(await account.updateUnspents(0))) throw "network";
  const inputKeys = new Set(inputs.map(outpointOf));
  const chosen = await account.chooseVerified(() => {
    const found = account.getActualUnspents(true).filter((output) => inputKeys.has(outpointOf(output)));
    if (!found.length || found.length < inputKeys.size) throw "actions_noinputs_wait";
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

  /** Calls back with a signed transaction, which the caller sends, or with an error code as the only argument. */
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
    const height = await agreedHeight(app.api); // a single lying proxy could lock the coins for years
    if (!height) throw "htlclock";
    const time = height + LOCK_BLOCKS;
    const { txb, payment } = await this.create(inputs, outputs, postId, address, amount, time);
    const tdif = time - this.#platform.currentBlock;
    return { txb, details: { address, time, payment, htlc: payment.htlc!, tdif } };
  }

  /** The amount to lock is that of the output "htlc". The change, less the fee, goes back to the payer. */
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
    if (!currentBlock || lock <= currentBlock || lock < MIN_LOCK_HEIGHT || lock > MAX_LOCK_HEIGHT) throw "htlclock";

    const secret = secretFor(bytesToHex(keyPair.privateKey!), postId);
    const payment = bitcoin.payments.htlc({ htlc: { secret, lock, reciever, sender } });
    // The library starts the script with OP_DUP, which leaves an empty item before the payer's key: the payer could never take
    // the coins back. OP_IFDUP leaves none. The other bytes must stay, since they identify the output as an HTLC.
    payment.output![0] = bitcoin.opcodes.OP_IFDUP;
    const otherPayments = outputs.flatMap((output) =>
      output.address && output !== locked ? { to: output.address, amount: output.amount } : [],
    );
    const account = this.#platform.app.Actions.addAccount(sender);
    const txb = await this.#build({
      inputs: await findUnspentOutputs(account, inputs),
      payments: [{ to: payment.output!, amount: locked.amount }, ...otherPayments],
      changeAddress: sender,
      sign: (builder, input, position) => account.signInput(builder, input, position),
    });
    return { txb, payment, secret };
  };

  /** Spends locked outputs: the author needs the secret, the payer only the end of the lock time. */
  withdrawal = (outputs: LockedOutput[], address: string, fee = 0, htlc: Partial<HtlcRecord> = {}): void =>
    void this.#withdraw(outputs, address, fee, htlc).catch((failure) => this.#platform.errorHandler(failure));

  async #withdraw(
    outputs: LockedOutput[],
    changeAddress: string,
    fee: number,
    { secret }: Partial<HtlcRecord>,
  ): Promise<void> {
    const { keyPair, address } = this.#keys();
    const spendable = await Promise.all(outputs.map((output) => this.#toInput(output, address, secret)));
    const txb = await this.#build({
      inputs: spendable.map(({ input }) => input),
      payments: [],
      changeAddress,
      fee,
      lock: Math.max(...spendable.map(({ lock }) => lock)),
      sign: (builder, _input, vin) => builder.sign({ prevOutScriptType: "htlc", vin, keyPair }),
    });
    await this.#platform.app.api.rpc("sendrawtransaction", [txb.build().toHex()]);
  }

  /** The output's script contains the receiver, the sender and the lock height. */
  async #toInput({ txid, n, value, scriptPubKey }: LockedOutput, address: string, secret?: string) {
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
    const hasSecret = secret && bytesToHex(bitcoin.crypto.sha256(secret)) === htlc.secrethash;
    if (hasSecret && htlc.reciever === address) return { input: { ...input, htlc: { ...htlc, secret } }, lock: 0 };
    if (htlc.sender === address) return { input, lock: htlc.lock };
    throw "actions_noinputs_on_address";
  }

  async #build({ inputs, payments, changeAddress, fee = 0, lock = 0, sign }: Draft): Promise<TransactionBuilder> {
    const { app, timeDifference = 0 } = this.#platform;
    const available = sumUnits(inputs) - sumUnits(payments);
    const buildWithFee = (feeUnits: number): TransactionBuilder => {
      const change = available - feeUnits;
      if (!(change >= 0) || (change <= DUST && !payments.length)) throw AMOUNT_TOO_SMALL;
      const builder = new bitcoin.TransactionBuilder();
      builder.addNTime(timeDifference);
      builder.setLockTime(lock);
      for (const { txid, vout, scriptPubKey, htlc } of inputs)
        builder.addInput(txid, vout, lock ? SEQUENCE_WITH_LOCK : null, hexToBytes(scriptPubKey), htlc);
      for (const { to, amount } of payments) builder.addOutput(to, toUnits(amount));
      if (change > DUST) builder.addOutput(changeAddress, change);
      inputs.forEach((input, position) => sign(builder, input, position));
      return builder;
    };
    const maxFee = toUnits(MAX_FEE);
    if (fee) {
      if (!(toUnits(fee) >= 1 && toUnits(fee) <= maxFee)) throw "actions_feeChanged";
      return buildWithFee(toUnits(fee));
    }
    const rate = Math.min(await app.Actions.estimateFee(), MAX_FEE_RATE);
    const size = buildWithFee(0).build().virtualSize();
    return buildWithFee(Math.min(Math.ceil(size * rate * UNITS_PER_COIN), maxFee));
  }
}
