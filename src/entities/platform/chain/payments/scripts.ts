/** Outputs with the hash of a script. The script itself is revealed when they are spent. */
import { isBytes } from "@noble/hashes/utils.js";
import * as address from "../address";
import { hash160, sha256 } from "../crypto";
import { networks } from "../networks";
import { isP2sh, isP2wsh } from "../scriptTemplates";
import { compile, decompile, OPS, toStack } from "../script";
import { hashOfAddress } from "./keys";
import {
  checkFields,
  createPayment,
  expectEqual,
  type Payment,
  type PaymentFields,
  type PaymentOptions,
} from "./payment";

const EMPTY = new Uint8Array();

/** The redeem script and the pushes before it. */
function redeemOfInput(input: Uint8Array, witness: Uint8Array[] | undefined): PaymentFields {
  const chunks = decompile(input);
  const output = chunks?.at(-1);
  if (!isBytes(output)) throw new TypeError("Input is invalid");
  return { output, input: compile(chunks!.slice(0, -1)), witness: witness ?? [] };
}

export function p2sh(given: PaymentFields, { validate = true }: PaymentOptions = {}): Payment {
  checkFields(given, ["address", "hash", "output", "redeem", "input"]);
  const payment = createPayment("p2sh", given, {
    network: () => given.redeem?.network ?? networks.bitcoin,
    address: ({ hash, network }) => hash && address.toBase58Check(hash, network.scriptHash),
    hash: () => hashes().find(Boolean),
    output: ({ hash }) => hash && compile([OPS.OP_HASH160, hash, OPS.OP_EQUAL]),
    redeem: () => given.input && redeemOfInput(given.input, given.witness),
    input: ({ redeem }) =>
      redeem?.input && redeem.output ? compile([...(decompile(redeem.input) ?? []), redeem.output]) : undefined,
    witness: ({ redeem, input }) => redeem?.witness ?? (input && []),
  });
  const hashes = () => [
    given.hash,
    given.output?.slice(2, 22),
    given.address === undefined ? undefined : hashOfAddress(given.address, payment.network.scriptHash),
    payment.redeem?.output && hash160(payment.redeem.output),
  ];
  if (validate) {
    if (given.output && !isP2sh(given.output)) throw new TypeError("Output is invalid");
    expectEqual("Hash", ...hashes());
  }
  return payment;
}

export function p2wsh(given: PaymentFields, { validate = true }: PaymentOptions = {}): Payment {
  checkFields(given, ["address", "hash", "output", "redeem", "witness"]);
  const payment = createPayment("p2wsh", given, {
    network: () => given.redeem?.network ?? networks.bitcoin,
    address: ({ hash, network }) => hash && address.toBech32(hash, 0, network.bech32),
    hash: () => hashes().find(Boolean),
    output: ({ hash }) => hash && compile([OPS.OP_0, hash]),
    redeem: () => given.witness && { output: given.witness.at(-1), witness: given.witness.slice(0, -1) },
    input: ({ witness }) => witness && EMPTY,
    witness: ({ redeem }) => {
      if (!redeem?.output) return undefined;
      if (redeem.input?.length) return [...toStack(redeem.input), redeem.output];
      return redeem.witness?.length ? [...redeem.witness, redeem.output] : undefined;
    },
  });
  const hashes = () => [
    given.hash,
    given.output?.slice(2),
    given.address === undefined ? undefined : address.toOutputScript(given.address, payment.network).slice(2),
    payment.redeem?.output && sha256(payment.redeem.output),
  ];
  if (validate) {
    if (given.output && !isP2wsh(given.output)) throw new TypeError("Output is invalid");
    expectEqual("Hash", ...hashes());
  }
  return payment;
}
