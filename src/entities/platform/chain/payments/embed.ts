import { expectBytes } from "../checks";
import { compile, decompile, OPS, toStack } from "../script";
import { checkFields, createPayment, type Payment, type PaymentFields, type PaymentOptions } from "./payment";

/** An output that holds data and can never be spent: OP_RETURN followed by one push for each item. */
export function embed(given: PaymentFields, { validate = true }: PaymentOptions = {}): Payment {
  checkFields(given, ["data", "output"]);
  given.data?.forEach((item) => expectBytes(item, "data"));
  if (validate && given.output && given.output[0] !== OPS.OP_RETURN) throw new TypeError("Output is invalid");
  return createPayment("embed", given, {
    output: ({ data }) => data && compile([OPS.OP_RETURN, ...data]),
    data: ({ output }) => toStack((decompile(output!) ?? []).slice(1)),
  });
}
