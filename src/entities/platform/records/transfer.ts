import type { ChainRecord } from "./chainRecord";
import type { Donation } from "./comment";
import { plainField } from "./fields";

/** A plain transfer of coins. It has no text to hash, so the node does not treat it as a record. */
export class Transaction implements ChainRecord {
  readonly type = "transaction";
  /** The addresses whose outputs are spent. The first gets the change. */
  readonly source = plainField<string[]>([], (list) => (list as string[]) || []);
  readonly reciever = plainField<Donation[]>([], (list) =>
    ((list as Donation[]) || []).filter(({ address, amount }) => address && amount),
  );
  /** Whether the fee is taken out of the amounts ("include") or paid on top. */
  readonly feemode = plainField("exclude", (mode) => (mode === "include" ? "include" : "exclude"));
  /** A public note in the transaction. */
  readonly message = plainField("", (text) => (text as string) || "");

  validation = () => false as const;

  export(): object {
    const { type, reciever, feemode, message, source } = this;
    return { type, reciever: reciever.v, feemode: feemode.v, message: message.v, source: source.v };
  }

  import(form: any): void {
    for (const name of ["reciever", "feemode", "message", "source"] as const) this[name].set(form[name]);
  }
}
