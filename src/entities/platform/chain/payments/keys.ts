/** Outputs that one key, its hash, or several keys can spend. */
import * as address from "../address";
import { hash160 } from "../crypto";
import { isPoint } from "../ecc";
import { isP2pkh, isP2wpkh } from "../scriptTemplates";
import { compile, decompile, isCanonicalScriptSignature, OPS, type Chunk } from "../script";
import * as classify from "../classify";
import {
  checkFields,
  createPayment,
  expectEqual,
  type Payment,
  type PaymentFields,
  type PaymentOptions,
} from "./payment";

const EMPTY = new Uint8Array();
const bytesAt = (script: Uint8Array | undefined, position: number): Uint8Array | undefined => {
  const chunk = script && decompile(script)?.at(position);
  return typeof chunk === "number" ? undefined : chunk;
};

function checkKeyAndSignature({ pubkey, signature }: PaymentFields): void {
  if (pubkey && !isPoint(pubkey)) throw new TypeError("Expected a point for pubkey");
  if (signature && !isCanonicalScriptSignature(signature))
    throw new TypeError("Expected a script signature for signature");
}

/** The 20-byte hash of an address with that version. */
export function hashOfAddress(text: string, version: number): Uint8Array {
  const decoded = address.fromBase58Check(text);
  if (decoded.version !== version) throw new TypeError("Invalid version or Network mismatch");
  return decoded.hash;
}

/** Pay to a key's hash: the platform's ordinary output. */
export function p2pkh(given: PaymentFields, { validate = true }: PaymentOptions = {}): Payment {
  checkFields(given, ["address", "hash", "output", "pubkey", "input"]);
  checkKeyAndSignature(given);
  const payment = createPayment("p2pkh", given, {
    address: ({ hash, network }) => hash && address.toBase58Check(hash, network.pubKeyHash),
    hash: () => hashes().find(Boolean),
    output: ({ hash }) => hash && compile([OPS.OP_DUP, OPS.OP_HASH160, hash, OPS.OP_EQUALVERIFY, OPS.OP_CHECKSIG]),
    pubkey: () => bytesAt(given.input, 1),
    signature: () => bytesAt(given.input, 0),
    input: ({ signature, pubkey }) => (signature && pubkey ? compile([signature, pubkey]) : undefined),
    witness: ({ input }) => input && [],
  });
  const hashes = () => [
    given.hash,
    given.output?.slice(3, 23),
    given.address === undefined ? undefined : hashOfAddress(given.address, payment.network.pubKeyHash),
    payment.pubkey && hash160(payment.pubkey),
  ];
  if (validate) {
    if (given.output && !isP2pkh(given.output)) throw new TypeError("Output is invalid");
    if (given.input && classify.input(given.input) !== "pubkeyhash") throw new TypeError("Input is invalid");
    expectEqual("Hash", ...hashes());
  }
  return payment;
}

/** Pay to a key's hash, with the signature in the witness. */
export function p2wpkh(given: PaymentFields, { validate = true }: PaymentOptions = {}): Payment {
  checkFields(given, ["address", "hash", "output", "pubkey", "witness"]);
  checkKeyAndSignature(given);
  const payment = createPayment("p2wpkh", given, {
    address: ({ hash, network }) => hash && address.toBech32(hash, 0, network.bech32),
    hash: () => hashes().find(Boolean),
    output: ({ hash }) => hash && compile([OPS.OP_0, hash]),
    pubkey: () => given.witness?.[1],
    signature: () => given.witness?.[0],
    input: ({ witness }) => witness && EMPTY,
    witness: ({ signature, pubkey }) => (signature && pubkey ? [signature, pubkey] : undefined),
  });
  const hashes = () => [
    given.hash,
    given.output?.slice(2),
    given.address === undefined ? undefined : address.toOutputScript(given.address, payment.network).slice(2),
    payment.pubkey && hash160(payment.pubkey),
  ];
  if (validate) {
    if (given.output && !isP2wpkh(given.output)) throw new TypeError("Output is invalid");
    if (given.witness && classify.witness(given.witness) !== "witnesspubkeyhash")
      throw new TypeError("Witness is invalid");
    if (payment.pubkey && payment.pubkey.length !== 33) throw new TypeError("Invalid pubkey for p2wpkh");
    expectEqual("Hash", ...hashes());
  }
  return payment;
}

/** Pay to a key that stands in the output itself. */
export function p2pk(given: PaymentFields, { validate = true }: PaymentOptions = {}): Payment {
  checkFields(given, ["output", "pubkey", "signature", "input"]);
  checkKeyAndSignature(given);
  if (validate) {
    if (given.output && classify.output(given.output) !== "pubkey") throw new TypeError("Output is invalid");
    if (given.input && classify.input(given.input) !== "pubkey") throw new TypeError("Input is invalid");
    expectEqual("Pubkey", given.pubkey, bytesAt(given.output, 0));
  }
  return createPayment("p2pk", given, {
    output: ({ pubkey }) => pubkey && compile([pubkey, OPS.OP_CHECKSIG]),
    pubkey: () => bytesAt(given.output, 0),
    signature: () => bytesAt(given.input, 0),
    input: ({ signature }) => signature && compile([signature]),
    witness: ({ input }) => input && [],
  });
}

/** Pay to m of n keys. */
export function p2ms(given: PaymentFields, { validate = true, allowIncomplete = false }: PaymentOptions = {}): Payment {
  checkFields(given, ["output", "pubkeys", "input", "signatures"]);
  const outputChunks = given.output && decompile(given.output);
  const numberAt = (position: number) => outputChunks && (outputChunks.at(position) as number) - OPS.OP_RESERVED;
  const payment = createPayment("p2ms", given, {
    m: () => numberAt(0) ?? undefined,
    n: () => given.pubkeys?.length ?? numberAt(-2) ?? undefined,
    pubkeys: () => outputChunks?.slice(1, -2) as Uint8Array[] | undefined,
    output: ({ m, n, pubkeys }) =>
      m && n && pubkeys
        ? compile([OPS.OP_RESERVED + m, ...pubkeys, OPS.OP_RESERVED + n, OPS.OP_CHECKMULTISIG])
        : undefined,
    signatures: () => (given.input && decompile(given.input)?.slice(1)) ?? undefined,
    input: ({ signatures }) => signatures && compile([OPS.OP_0, ...signatures]),
    witness: ({ input }) => input && [],
  });
  if (validate) checkMultisig(payment, allowIncomplete);
  return payment;
}

function checkMultisig({ output, m, signatures }: Payment, allowIncomplete: boolean): void {
  if (output && classify.output(output) !== "multisig") throw new TypeError("Output is invalid");
  if (!signatures) return;
  const isSignature = (chunk: Chunk) => isCanonicalScriptSignature(chunk) || (allowIncomplete && chunk === OPS.OP_0);
  if (!signatures.every(isSignature)) throw new TypeError("Input has invalid signature(s)");
  if (m && !allowIncomplete && signatures.length !== m) throw new TypeError("Signature count mismatch");
}
