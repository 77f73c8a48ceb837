/**
 * A signature doesn't cover what an input holds: whatever a node keeps back of it would go with the fee. So before anything
 * is signed, each input is compared with the transaction that made it. The hash of that is its id, so nobody can forge it.
 */
import { bytesToHex } from "@noble/hashes/utils.js";
import { bitcoin, type Transaction } from "../chain/index.ts";
import { toCoins, toUnits } from "./coins.ts";
import type { NodeClient } from "./page.ts";
import type { UnspentOutput } from "./unspents.ts";

type Made = Transaction["outs"];

export class ProvenOutputs {
  readonly #api: NodeClient;
  /** What each transaction pays, by its id. It never changes, so it is asked for once. */
  readonly #made = new Map<string, Promise<Made>>();

  constructor(api: NodeClient) {
    this.#api = api;
  }

  /** The output as its transaction has it; nothing when there is no such output. */
  async correct(listed: UnspentOutput): Promise<UnspentOutput | undefined> {
    const made = (await this.#outputsOf(listed.txid))[listed.vout];
    if (!made || bytesToHex(made.script) !== listed.scriptPubKey) return undefined;
    return made.value === toUnits(listed.amount) ? listed : { ...listed, amount: toCoins(made.value) };
  }

  #outputsOf(txid: string): Promise<Made> {
    const known = this.#made.get(txid);
    if (known) return known;
    const asked = this.#ask(txid);
    this.#made.set(txid, asked);
    asked.catch(() => this.#made.delete(txid));
    return asked;
  }

  /** One node is enough, whichever it is: what it gives proves itself. */
  async #ask(txid: string): Promise<Made> {
    const parameters = [txid, 0];
    const read = (answer: string | { hex: string }): Made => {
      const transaction = bitcoin.Transaction.fromHex(typeof answer === "string" ? answer : answer.hex);
      if (transaction.getId() !== txid) throw new Error(`not the transaction ${txid}`);
      return transaction.outs;
    };
    try {
      return read(await this.#api.rpc("getrawtransaction", parameters));
    } catch (error) {
      console.warn("[action] a node has not proved an output:", error);
    }
    return new Promise((resolve, reject) => {
      const changedata = (answer: string) => resolve(read(answer));
      const asked = this.#api.rpcwide("getrawtransaction", parameters, { changedata });
      asked.then(() => reject("actions_inputs_not_updated"), reject);
    });
  }
}
